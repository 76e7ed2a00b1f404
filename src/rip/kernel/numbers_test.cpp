/*
 * Checks that values give back the integers, reals, names and statuses put into them, and that the
 * number readers and rounding helpers keep their tolerance, limits and direction of rounding.
 */
#include "rip/kernel/dict.h"
#include "rip/kernel/digest.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <gtest/gtest.h>

namespace rip {

TEST(Values, wordsAndNumbersKeepTheirValue) {
    EXPECT_EQ(ps_value::of_int(-5).integer(), -5);
    // This needs more than 32 bits, so it shows that wide integers aren't cut.
    EXPECT_EQ(ps_value::of_int(int64_t{1} << 40).integer(), int64_t{1} << 40);
    EXPECT_EQ(ps_value::of_real(-1.5F).real(), -1.5F);
    EXPECT_TRUE(ps_value(rip_status::typecheck).is_error());
    // `handled` is a status too, yet its value must not count as an error.
    for (ps_value v : {ps_null, ps_true, ps_mark, "abs"_n, ps_value::of_int(4), ps_value(rip_status::handled)})
        EXPECT_FALSE(v.is_error());
    EXPECT_TRUE("add"_xn.is_exec_name());
    EXPECT_EQ("add"_xn.literal(), "add"_n);
    EXPECT_EQ(ps_sysname_index("add"_xn), system_name_index("add"));
    // Being executable doesn't make null a name.
    EXPECT_LT(ps_sysname_index(ps_null.executable()), 0);
}

TEST(Numbers, readWithToleranceAndRounding) {
    int32_t i = 0;
    // `rounds` and `rounded` are for ps_get_int, `exact` for ps_get_int_exact: 2.0005 lies within
    // the tolerance of 0.001, 2.01 does not.
    struct {
        float real;
        bool rounds;
        int32_t rounded;
        bool exact;
    } cases[] = {{2.5F, true, 3, false},
                 {-2.5F, true, -3, false},
                 {3e9F, false, 0, false},
                 {2.0005F, true, 2, true},
                 {2.01F, true, 2, false},
                 {NAN, false, 0, false},
                 {-2147483648.0F, true, INT32_MIN, true},
                 {INFINITY, false, 0, false}};
    for (const auto& c : cases) {
        EXPECT_EQ(ps_get_int(ps_value::of_real(c.real), &i), c.rounds) << c.real;
        // A refused value leaves `i` as an earlier case set it.
        if (c.rounds) {
            EXPECT_EQ(i, c.rounded) << c.real;
        }
        EXPECT_EQ(ps_get_int_exact(ps_value::of_real(c.real), &i), c.exact) << c.real;
    }
    EXPECT_FALSE(ps_get_int("add"_n, &i));
    EXPECT_EQ(float_to_fixed12(1), 4096);
    EXPECT_EQ(float_to_fixed12(-0.5F), -2048);
    EXPECT_EQ(float_to_fixed12(1e20F), INT64_MAX);
    EXPECT_EQ(round_down_to_multiple(10, 3), 9);
    // Plain division would round toward zero and give 0 here.
    EXPECT_EQ(round_down_to_multiple(-1, 4), -4);
    EXPECT_EQ(round_up_to_multiple(10, 4), 12);
}

} // namespace rip
