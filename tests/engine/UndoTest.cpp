#include "Undo/src/UndoManager.h"
#include "Undo/src/UndoableList.h"

#include <algorithm>
#include <random>
#include <set>
#include <sstream>

#include <gtest/gtest.h>

namespace {

std::set<const void*> s_alive;

// A tree whose nodes own their children, and hold values, texts and links of every kind.
class CNode : public CUndoObj
{
    OBJECT_CLASS(CNode)

public:
    explicit CNode(CUndoManager* undo = nullptr)
        : CUndoObj(undo), children(new CUndoableList<CNode>(undo))
    {
        s_alive.insert(this);
    }
    ~CNode() override { s_alive.erase(this); }
    void OnUndoableDelete(CUndoManager* undo) override
    {
        for (CNode* child : *children)
            child->DeleteUndoable(undo);
        children->DeleteUndoable(undo);
    }

    void Set(CUndoManager* undo, int newValue, CNode* newPeer = nullptr)
    {
        RecordChange(undo);
        value = newValue;
        text = std::string(newValue % 40, 'x');
        list.assign(newValue % 5, newValue);
        peer = newPeer;
    }

    int value = 0;
    std::string text;
    std::vector<int> list;
    CNode* peer = nullptr;
    CUndoableList<CNode>* children;

    UNDO_STATE(CNode, CUndoObj, value, text, list, peer)
};
TRANSIENT_CLASS(CNode, CUndoObj)

// "Add by to all these values", recorded as one step.
class CAddStep : public CUndoData
{
public:
    CAddStep(std::vector<CNode*> nodes, int by) : m_nodes(std::move(nodes)), m_by(by) {}
    void Apply(CUndoObj&) override
    {
        m_by = -m_by;
        for (CNode* node : m_nodes)
            node->value += m_by;
    }

private:
    std::vector<CNode*> m_nodes;
    int m_by;
};

void Dump(std::ostream& out, const CNode& node)
{
    ASSERT_TRUE(s_alive.count(&node));
    out << node.value << node.text << '[';
    for (int i : node.list)
        out << i << ' ';
    out << ']' << node.peer << '(';
    for (const CNode* child : *node.children) {
        out << child << ':';
        Dump(out, *child);
    }
    out << ')';
}

std::string Dump(const CNode& node)
{
    std::ostringstream out;
    Dump(out, node);
    return out.str();
}

struct CTree
{
    ~CTree() { root.OnUndoableDelete(nullptr); }
    std::vector<CNode*> All() const
    {
        std::vector<CNode*> all;
        Collect(const_cast<CNode*>(&root), all);
        return all;
    }
    static void Collect(CNode* node, std::vector<CNode*>& all)
    {
        all.push_back(node);
        for (CNode* child : *node->children)
            Collect(child, all);
    }
    CNode root;
};

void EditAtRandom(CTree& tree, CUndoManager* undo, std::mt19937& random)
{
    const auto all = tree.All();
    CNode* const node = all[random() % all.size()];
    auto& children = *node->children;
    switch (random() % 7) {
    case 0:
    case 1: {
        auto* child = new CNode(undo);
        child->Set(undo, static_cast<int>(random() % 1000));
        children.InsertAt(undo, random() % (children.Size() + 1), child);
        break;
    }
    case 2:
        if (!children.IsEmpty()) {
            const std::size_t index = random() % children.Size();
            CNode* const child = children[index];
            // Nothing may go on pointing at what is deleted.
            std::vector<CNode*> gone;
            CTree::Collect(child, gone);
            for (CNode* other : all) {
                if (std::find(gone.begin(), gone.end(), other->peer) != gone.end()) {
                    other->RecordChange(undo);
                    other->peer = nullptr;
                }
            }
            children.RemoveAt(undo, index);
            child->DeleteUndoable(undo);
        }
        break;
    case 3:
        if (children.Size() > 1) { // swap two
            CNode *a = children[0], *b = children.Last();
            children.SetAt(undo, 0, b);
            children.SetAt(undo, children.Size() - 1, a);
        }
        break;
    case 4:
        undo->Seal();
        for (CNode* each : all)
            each->value += 7;
        tree.root.RecordStep(undo, std::make_unique<CAddStep>(all, 7));
        undo->Seal();
        break;
    default: node->Set(undo, static_cast<int>(random() % 1000), all[random() % all.size()]);
    }
}

// Edits, inner edits, aborts, undos, redos, follow-up edits and trims in any order: after each one the
// whole tree must look as the history says, and in the end nothing may be left over.
TEST(Undo, RestoresTheWholeStateThroughAnyHistory)
{
    for (unsigned seed = 1; seed <= 40; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        {
            CUndoManager undo;
            CTree tree;
            std::vector<std::string> states{ Dump(tree.root) }; // after each edit that is kept
            std::size_t now = 0;

            auto edit = [&](auto& self, int depth) -> void {
                for (unsigned n = random() % 6; n; --n) {
                    if (random() % 4 || depth > 3) {
                        EditAtRandom(tree, &undo, random);
                        continue;
                    }
                    const std::string before = Dump(tree.root);
                    undo.BeginTransaction("inner");
                    self(self, depth + 1);
                    if (random() % 2) {
                        undo.EndTransaction();
                    } else {
                        undo.AbortTransaction();
                        ASSERT_EQ(Dump(tree.root), before);
                    }
                }
            };

            for (int step = 0; step < 300; ++step) {
                const std::size_t count = undo.GetCount();
                switch (random() % 12) {
                case 0:
                case 1:
                case 2:
                    if (undo.Undo())
                        --now;
                    break;
                case 3:
                case 4:
                    if (undo.Redo())
                        ++now;
                    break;
                case 5:
                    undo.BeginTransaction("given up");
                    edit(edit, 1);
                    undo.AbortTransaction();
                    break;
                case 6: {
                    const bool joins = undo.GetLastCommittedTransaction();
                    undo.ReopenLastTransaction();
                    EditAtRandom(tree, &undo, random);
                    tree.root.Set(&undo, step);
                    undo.EndTransaction();
                    states.resize(now + 1);
                    if (joins)
                        states[now] = Dump(tree.root);
                    else
                        states.push_back(Dump(tree.root)), ++now;
                    break;
                }
                case 7:
                    if (random() % 5 == 0 && now > 1 && undo.TrimHistory(1))
                        states.erase(states.begin()), --now;
                    break;
                default:
                    undo.BeginTransaction("edit");
                    edit(edit, 1);
                    tree.root.Set(&undo, step);
                    undo.EndTransaction();
                    states.resize(++now);
                    states.push_back(Dump(tree.root));
                    ASSERT_LE(undo.GetCount(), count + 1);
                }
                ASSERT_EQ(Dump(tree.root), states[now]) << "step " << step;
            }
        }
        ASSERT_TRUE(s_alive.empty()) << s_alive.size() << " objects are left";
    }
}

TEST(Undo, KeepsWhatCanBeRedoneWhenNothingChanged)
{
    CUndoManager undo;
    CNode node;
    undo.BeginTransaction("first");
    node.Set(&undo, 1);
    undo.EndTransaction();
    ASSERT_TRUE(undo.Undo());

    undo.BeginTransaction("nothing");
    EXPECT_FALSE(undo.Undo()); // not while an edit is open
    undo.EndTransaction();
    ASSERT_TRUE(undo.GetRedoCandidate());
    EXPECT_EQ(undo.GetRedoCandidate()->GetDescription(), "first");

    undo.BeginTransaction("second");
    node.Set(&undo, 2);
    undo.EndTransaction();
    EXPECT_FALSE(undo.Redo());
    EXPECT_FALSE(undo.AbortTransaction()); // nothing is open: the finished edit stays
    EXPECT_EQ(node.value, 2);
    node.OnUndoableDelete(nullptr);
}

TEST(Undo, TakesAnEditBackThatRanOutOfMemory)
{
    struct CLargeNode : CNode
    {
        void UndoFields(CUndoFields& fields) override
        {
            if (hasNoRoom)
                throw std::bad_alloc();
            CNode::UndoFields(fields);
        }
        bool hasNoRoom = false;
    };
    CUndoManager undo;
    CNode first;
    CLargeNode second;
    undo.BeginTransaction("Edit");
    first.Set(&undo, 7);
    second.hasNoRoom = true;
    EXPECT_THROW(second.Set(&undo, 7), std::bad_alloc);
    second.hasNoRoom = false;
    undo.AbortTransaction();
    EXPECT_EQ(first.value, 0);
    EXPECT_EQ(second.value, 0);
    first.OnUndoableDelete(nullptr);
    second.OnUndoableDelete(nullptr);
}

// A song clears it when it goes, with all that belongs into it.
TEST(Undo, ForgetsALargeUndoneEditWithTheHistory)
{
    constexpr int Large = 20000;
    CUndoManager undo;
    CTree tree;
    undo.BeginTransaction("large");
    for (int i = 0; i < Large; ++i)
        tree.root.children->Add(&undo, new CNode(&undo));
    undo.EndTransaction();
    undo.Undo();
    undo.ClearHistory();
    EXPECT_EQ(s_alive.size(), 1u);
}

// The view is recorded at each begin, but an edit that changed only the view may be dropped.
TEST(Undo, RecordsItsOwnerAtEachBegin)
{
    CUndoManager undo;
    CNode view, song;
    undo.SetOwner(&view);
    view.value = 5;
    undo.BeginTransaction("scroll");
    undo.EndTransaction(false);
    EXPECT_EQ(undo.GetCount(), 0u);

    undo.BeginTransaction("edit");
    song.Set(&undo, 1);
    undo.EndTransaction();
    view.value = 9;
    undo.Undo();
    EXPECT_EQ(view.value, 5);
    view.OnUndoableDelete(nullptr);
    song.OnUndoableDelete(nullptr);
}

}
