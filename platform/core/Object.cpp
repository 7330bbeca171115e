#include "platform/core/Object.h"

const CRuntimeClass* CRuntimeClass::s_first;

const CRuntimeClass CObject::Class("CObject", nullptr, -1, nullptr);

CRuntimeClass::CRuntimeClass(std::string_view name, const CRuntimeClass* base, int schema,
                             Factory factory)
    : name(name), base(base), schema(schema), factory(factory), m_next(s_first)
{
    s_first = this;
}

bool CRuntimeClass::IsDerivedFrom(const CRuntimeClass& other) const
{
    for (const CRuntimeClass* c = this; c; c = c->base) {
        if (c == &other)
            return true;
    }
    return false;
}

const CRuntimeClass* CRuntimeClass::Find(std::string_view name)
{
    for (const CRuntimeClass* c = s_first; c; c = c->m_next) {
        if (c->factory && c->name == name)
            return c;
    }
    return nullptr;
}

void CObject::Serialize(CArchive&) {}
