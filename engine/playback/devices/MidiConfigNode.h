#pragma once
#include "platform/core/Archive.h"
#include "platform/core/Object.h"

#include <algorithm>
#include <memory>
#include <vector>

namespace NE {
class CMidiDeviceConfig;
class CMidiDeviceConfigManager;

// Anything in the description of the user's MIDI set-up: a port, an instrument, a bank, a connection.
// All hang together as a tree under the manager, which is saved whole. Whoever changes something calls
// SetModified; nodes outside of the tree may be changed freely.
class CMidiConfigNode : public CObject
{
    OBJECT_CLASS(CMidiConfigNode)

public:
    explicit CMidiConfigNode(CMidiConfigNode* parent = nullptr) : m_parent(parent) {}
    CMidiConfigNode(const CMidiConfigNode&) = delete;
    CMidiConfigNode& operator=(const CMidiConfigNode&) = delete;
    void Serialize(CArchive& archive) override { archive.Ref(m_parent); }

    CMidiConfigNode* GetParent() const { return m_parent; }
    void Reparent(CMidiConfigNode* parent) { m_parent = parent; }
    // Null for nodes that stand by themselves; a device belongs to no configuration.
    virtual CMidiDeviceConfigManager* GetManager()
    {
        return m_parent ? m_parent->GetManager() : nullptr;
    }
    virtual CMidiDeviceConfig* GetConfig() { return m_parent ? m_parent->GetConfig() : nullptr; }
    void SetModified();

    // What this node deletes with itself.
    using Nodes = std::vector<CMidiConfigNode*>;
    virtual void GetOwned(Nodes&) const {}
    // After a failed load each object is deleted by itself.
    virtual void ForgetOwned() {}

private:
    CMidiConfigNode* m_parent;
};

// Owns its elements and keeps their order, which the user can change.
template <class T>
class CMidiNodeList : public CMidiConfigNode
{
public:
    using CMidiConfigNode::CMidiConfigNode;
    ~CMidiNodeList() override { DeleteAll(); }

    auto begin() const { return m_elements.begin(); }
    auto end() const { return m_elements.end(); }
    std::size_t Size() const { return m_elements.size(); }
    bool IsEmpty() const { return m_elements.empty(); }
    T* First() const { return IsEmpty() ? nullptr : m_elements.front(); }
    bool Contains(const T* element) const { return std::find(begin(), end(), element) != end(); }

    // Takes the element, which was made with this list as its parent.
    T* Add(T* element, const T* before = nullptr)
    {
        SetModified();
        m_elements.insert(std::find(begin(), end(), before), element);
        return element;
    }
    void Delete(T* element)
    {
        SetModified();
        std::erase(m_elements, element);
        delete element;
    }
    // One place up or down; the first and the last stay.
    void MoveUpOrDown(T* element, bool up)
    {
        const auto at = std::find(m_elements.begin(), m_elements.end(), element);
        if (at == m_elements.end() || at == (up ? m_elements.begin() : m_elements.end() - 1))
            return;
        SetModified();
        std::iter_swap(at, up ? at - 1 : at + 1);
    }
    void DeleteAll()
    {
        // An element may look at the list while it goes.
        while (!m_elements.empty()) {
            T* last = m_elements.back();
            m_elements.pop_back();
            delete last;
        }
    }

    void Serialize(CArchive& ar) override
    {
        CMidiConfigNode::Serialize(ar);
        SerializeElements(ar);
    }
    void GetOwned(Nodes& owned) const override { owned.insert(owned.end(), begin(), end()); }
    void ForgetOwned() override { m_elements.clear(); }

protected:
    void SerializeElements(CArchive& ar)
    {
        std::size_t count = m_elements.size();
        ar.UInt16(count);
        for (std::size_t i = 0; i < count; ++i) {
            T* element = ar.IsStoring() ? m_elements[i] : nullptr;
            ar.Ref(element);
            if (ar.IsLoading())
                m_elements.push_back(element);
        }
    }

private:
    std::vector<T*> m_elements;
};

// For members that are objects of their own in the file.
template <class T>
void SerializeOwned(CArchive& ar, std::unique_ptr<T>& owned)
{
    T* object = owned.get();
    ar.Ref(object);
    if (ar.IsLoading())
        owned.reset(object);
}
}
