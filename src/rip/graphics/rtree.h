// An R-tree: items under integer rectangles, found by the rectangles that they meet and removed in batches.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <tuple>
#include <utility>
#include <vector>

namespace rip {

// All four edges belong to the rectangle, so rectangles that touch overlap.
struct rtree_rect {
    int32_t x0, y0, x1, y1;

    bool overlaps(const rtree_rect& o) const { return x0 <= o.x1 && o.x0 <= x1 && y0 <= o.y1 && o.y0 <= y1; }
    rtree_rect united(const rtree_rect& o) const {
        return {std::min(x0, o.x0), std::min(y0, o.y0), std::max(x1, o.x1), std::max(y1, o.y1)};
    }
    double area() const { return (double(x1) - x0 + 1) * (double(y1) - y0 + 1); }
};

// The box doesn't hold its right and bottom edges.
inline rtree_rect rtree_rect_from_box(int32_t x0, int32_t y0, int32_t x1, int32_t y1) {
    return {x0, y0, x1 - 1, y1 - 1};
}

// All leaves lie at one depth, and each entry of a branch covers its child's entries. A node that overflows is split in
// linear time; one that falls below half is dissolved, and its items are inserted again.
template<class Item> class rtree {
public:
    void insert(const rtree_rect& rect, Item item) { insert_entry({rect, nullptr, std::move(item)}); }

    // Calls mark(item) for each unmarked item that overlaps the rectangle, and marks those for which it answers true.
    // Gives their number.
    template<class F> int32_t search(const rtree_rect& rect, F&& mark) { return search_below(*m_root, rect, mark); }

    template<class F> void visit(F&& see) {
        search({INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX}, [&](Item& item) {
            see(item);
            return false;
        });
    }

    // Hands at most `limit` marked items to take(item), and gives their number.
    template<class F> int32_t remove_marked(int32_t limit, F&& take) {
        int32_t left = limit;
        std::vector<entry> orphans;
        remove_below(*m_root, left, take, orphans);
        if (m_root->entries.empty())
            m_root->level = 0;
        for (entry& orphan : orphans)
            insert_entry(std::move(orphan));
        return limit - left;
    }

    int32_t levels() const { return m_root->level + 1; }

private:
    static constexpr size_t most_entries = 20, least_entries = 10;

    struct node;
    struct entry {
        rtree_rect rect;
        std::unique_ptr<node> child; // null in a leaf
        Item item = {};
        bool marked = false;
    };
    struct node {
        int32_t level; // 0 for a leaf
        std::vector<entry> entries;

        rtree_rect cover() const {
            rtree_rect all = entries.front().rect;
            for (const entry& e : entries)
                all = all.united(e.rect);
            return all;
        }
    };

    static entry entry_for(std::unique_ptr<node> child) {
        const rtree_rect cover = child->cover();
        return {cover, std::move(child)};
    }
    // The cost of adding a rectangle to another is the area of both together, and in a tie the host's own area.
    static std::pair<double, double> cost(const rtree_rect& host, const rtree_rect& guest) {
        return {host.united(guest).area(), host.area()};
    }

    void insert_entry(entry added) {
        if (std::unique_ptr<node> sibling = insert_below(*m_root, std::move(added))) {
            auto root = std::make_unique<node>(node{m_root->level + 1, {}});
            root->entries.push_back(entry_for(std::move(m_root)));
            root->entries.push_back(entry_for(std::move(sibling)));
            m_root = std::move(root);
        }
    }

    // Gives the node's new sibling if it had to be split.
    static std::unique_ptr<node> insert_below(node& parent, entry added) {
        if (parent.level == 0) {
            parent.entries.push_back(std::move(added));
        } else {
            entry& best =
                *std::ranges::min_element(parent.entries, {}, [&](const entry& e) { return cost(e.rect, added.rect); });
            std::unique_ptr<node> sibling = insert_below(*best.child, std::move(added));
            best.rect = best.child->cover();
            if (sibling)
                parent.entries.push_back(entry_for(std::move(sibling)));
        }
        return parent.entries.size() > most_entries ? split(parent) : nullptr;
    }

    struct seeds {
        size_t low = 1, high = 0;
        double separation = 0; // as a share of the node's extent
    };
    static seeds find_seeds(const node& full, int32_t rtree_rect::*from, int32_t rtree_rect::*to) {
        const auto rect = [&](size_t i) { return full.entries[i].rect; };
        seeds found;
        for (size_t i = 2; i < full.entries.size(); ++i) {
            if (rect(i).*from > rect(found.high).*from)
                found.high = i;
            else if (rect(i).*to < rect(found.low).*to)
                found.low = i;
        }
        const rtree_rect all = full.cover();
        found.separation =
            std::abs(double(rect(found.high).*from) - rect(found.low).*to) / std::max(double(all.*to) - all.*from, 1.0);
        return found;
    }

    static std::unique_ptr<node> split(node& first) {
        const seeds in_x = find_seeds(first, &rtree_rect::x0, &rtree_rect::x1);
        const seeds in_y = find_seeds(first, &rtree_rect::y0, &rtree_rect::y1);
        const seeds& chosen = in_y.separation > in_x.separation ? in_y : in_x;
        std::vector<entry> all = std::exchange(first.entries, {});
        auto second = std::make_unique<node>(node{first.level, {}});
        first.entries.push_back(std::move(all[chosen.low]));
        second->entries.push_back(std::move(all[chosen.high]));
        size_t left = all.size() - 2;
        for (size_t i = 0; i < all.size(); ++i) {
            if (i == chosen.low || i == chosen.high)
                continue;
            const auto rank = [&](const node& group) {
                const bool needs_the_rest = group.entries.size() + left <= least_entries;
                return std::tuple(!needs_the_rest, cost(group.cover(), all[i].rect), group.entries.size());
            };
            (rank(first) < rank(*second) ? first : *second).entries.push_back(std::move(all[i]));
            --left;
        }
        return second;
    }

    template<class F> static int32_t search_below(node& parent, const rtree_rect& rect, F& mark) {
        int32_t count = 0;
        for (entry& e : parent.entries) {
            if (e.marked || !e.rect.overlaps(rect))
                continue;
            if (!e.child)
                e.marked = mark(e.item);
            count += e.child ? search_below(*e.child, rect, mark) : e.marked;
        }
        return count;
    }

    static void dissolve(node& parent, std::vector<entry>& orphans) {
        for (entry& e : parent.entries) {
            if (e.child)
                dissolve(*e.child, orphans);
            else
                orphans.push_back(std::move(e));
        }
    }

    template<class F> static void remove_below(node& parent, int32_t& left, F& take, std::vector<entry>& orphans) {
        for (auto e = parent.entries.begin(); e != parent.entries.end() && left > 0;) {
            bool goes = e->marked;
            if (e->child) {
                remove_below(*e->child, left, take, orphans);
                goes = e->child->entries.size() < least_entries;
                if (goes)
                    dissolve(*e->child, orphans);
                else
                    e->rect = e->child->cover();
            } else if (goes) {
                take(e->item);
                --left;
            }
            e = goes ? parent.entries.erase(e) : e + 1;
        }
    }

    std::unique_ptr<node> m_root = std::make_unique<node>(node{0, {}});
};

} // namespace rip
