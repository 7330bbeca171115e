#include "platform/core/Object.h"

#include <memory>

#include <gtest/gtest.h>

namespace {

class CShape : public CObject
{
    OBJECT_CLASS(CShape)
};
class CCircle : public CShape
{
    OBJECT_CLASS(CCircle)
};
TRANSIENT_CLASS(CShape, CObject)
PERSISTENT_CLASS(CCircle, CShape, 7)

TEST(RuntimeClass, TellsClassesApartAndMakesThemByName)
{
    CCircle circle;
    CObject& object = circle;
    EXPECT_TRUE(object.IsKindOf(CShape::Class));
    EXPECT_FALSE(object.IsExactly(CShape::Class));
    EXPECT_EQ(As<CCircle>(&object), &circle);

    const CRuntimeClass* found = CRuntimeClass::Find("CCircle");
    ASSERT_TRUE(found);
    std::unique_ptr<CObject> made(found->factory());
    EXPECT_TRUE(made->IsExactly(CCircle::Class));
    EXPECT_EQ(CRuntimeClass::Find("CShape"), nullptr);
}

}
