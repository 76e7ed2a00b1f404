// Runs the programs of tests/ps, each beside what it must write.
#include "psinstance.h"

#include "rip/kernel/context.h"
#include "rip/kernel/engine.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/shortage.h"
#include "rip/tables.h"
#include "platform/testhost.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <thread>
#include <vector>

namespace {

// The path is relative, so the tests must run from the folder that contains `tests`.
const std::string folder = "tests/ps";

std::vector<std::string> programs() {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder))
        if (entry.path().extension() == ".ps")
            names.push_back(entry.path().stem());
    // The order of a directory is unspecified. Sorting it lets damagedProgram() pick the same file
    // for the same seed.
    std::sort(names.begin(), names.end());
    return names;
}

// A program that ends the job server gets an extra line, so it fails the comparison even if all
// its text was right.
std::string run(PsInstance& instance, const std::string& name) {
    bool alive = instance.runJob(platform::read_bytes(folder + "/" + name + ".ps"));
    return instance.takeOutput() + (alive ? "" : "[the job server has ended]\n");
}

class PsProgram : public testing::TestWithParam<std::string> {};

} // namespace

// The second run finds what the first one left behind.
TEST_P(PsProgram, writesWhatItMust) {
    PsInstance instance(folder + "/lib");
    ASSERT_TRUE(instance.context);
    std::string expected = platform::read_bytes(folder + "/" + GetParam() + ".out");
    EXPECT_EQ(run(instance, GetParam()), expected);
    EXPECT_EQ(run(instance, GetParam()), expected) << "in the second run";

    // The scanner and the operators that read wait in the middle of everything.
    for (char c : platform::read_bytes(folder + "/" + GetParam() + ".ps"))
        instance.feed(std::string(1, c));
    // The bytes fed so far are one job that still waits for more. The empty text adds nothing, but
    // runJob() ends the input.
    instance.runJob("");
    EXPECT_EQ(instance.takeOutput(), expected) << "fed byte by byte";
}

// The file names become test names, for which GoogleTest takes only letters, digits and
// underscores. A new program in the folder must be named accordingly.
INSTANTIATE_TEST_SUITE_P(Files, PsProgram, testing::ValuesIn(programs()),
                         [](const testing::TestParamInfo<std::string>& info) { return info.param; });

TEST(PsPrograms, runInEightInstancesAtOnce) {
    std::vector<std::string> names = programs();
    // Each thread writes to a string of its own, and the vector doesn't grow, so no lock is
    // needed. The strings are examined after the threads have ended.
    std::vector<std::string> failures(8);
    std::vector<std::thread> threads;
    for (size_t t = 0; t < failures.size(); ++t)
        threads.emplace_back([&, t] {
            PsInstance instance(folder + "/lib");
            for (size_t i = 0; i < names.size(); ++i) {
                // The threads go through the same list from different places, so that different
                // programs run side by side. With 20 programs thread 2 starts at 6 and thread 7 at
                // 21 % 20 = 1; each still runs the whole list once.
                const std::string& name = names[(i + t * 3) % names.size()];
                if (run(instance, name) != platform::read_bytes(folder + "/" + name + ".out"))
                    failures[t] += name + " ";
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    for (const std::string& failed : failures)
        EXPECT_EQ(failed, "");
}

// Memory ends at each allocation in turn: the job fails in whatever way, and the next one works.
TEST(PsPrograms, surviveEachFailingAllocation) {
    for (const char* name : {"composite", "control", "dictionaries", "resources", "save", "scanner"}) {
        std::string text = platform::read_bytes(folder + "/" + name + ".ps");
        std::string expected = platform::read_bytes(folder + "/" + name + ".out");
        PsInstance instance(folder + "/lib");
        instance.runJob("");
        // The condition takes the output of the last failed attempt, which the end of the loop
        // puts back. The loop ends once the job had enough memory to write what it should. The
        // step is 1 up to 16, then grows with the number: 16 is followed by 18, and 160 by 171. So
        // a job with many allocations needs hundreds of rounds, not millions.
        for (uint64_t nth = 1; instance.takeOutput() != expected; nth += 1 + nth / 16) {
            // Without this limit a program whose output is wrong for another reason would keep the
            // loop going.
            ASSERT_LT(nth, uint64_t{1} << 40) << name << " writes something else, whatever memory it has";
            rip::mem_fail_after(instance.context, nth);
            instance.runJob(text);
            // The shortage is meant for the job alone. It has to be over before the instance is
            // started again or the next job runs.
            rip::mem_fail_after(instance.context, 0);
            // Taken before the check below, which must find nothing but its own output.
            std::string output = instance.takeOutput();
            if (!instance.isAlive()) { // the job server itself had no memory
                // start() overwrites `context`, so the old one must be destroyed first.
                rip::rip_instance_destroy(&instance.context);
                ASSERT_TRUE(instance.start()) << name << ", allocation " << nth;
            }
            ASSERT_TRUE(instance.runJob("(next) =")) << name << ", allocation " << nth;
            ASSERT_EQ(instance.takeOutput(), "next\n") << name << ", allocation " << nth;
            // The loop's condition compares this, not the output of the small job in between.
            instance.output = output;
        }
    }
}

TEST(PsJobs, errorEndsOneJobAndTheNextOneRuns) {
    PsInstance instance(folder + "/lib");
    // The error skips (b) on the same line and also (c) on the next, for the rest of the job is
    // read and dropped. The job server lives on, so runJob() returns true.
    EXPECT_TRUE(instance.runJob("(a) = 1 0 div (b) =\n(c) ="));
    EXPECT_EQ(instance.takeOutput(), "a\n%%[ Error: undefinedresult; OffendingCommand: div ]%%\n"
                                     "%%[ Flushing: rest of job (to end-of-file) will be ignored ]%%\n");
    EXPECT_TRUE(instance.runJob("(d) ="));
    EXPECT_EQ(instance.takeOutput(), "d\n");
}

TEST(PsJobs, memoryThatRunsOutComesBack) {
    PsInstance instance(folder + "/lib");
    // Each round makes an array of two elements, the former list and 1000 new ones. Everything
    // stays reachable from `list`, so nothing can be reclaimed while the job runs.
    EXPECT_TRUE(instance.runJob("/list null def { /list [ list 1000 array ] def } loop"));
    // These 36 characters stop before the name of the command, as that depends on which operator
    // met the end of memory.
    EXPECT_EQ(instance.takeOutput().substr(0, 36), "%%[ Error: VMerror; OffendingCommand");
    EXPECT_TRUE(instance.runJob("(next) ="));
    EXPECT_EQ(instance.takeOutput(), "next\n");
}

// One step of a program may take as long as a million others.
TEST(PsJobs, operatorsWithoutEndSpendTheBudget) {
    // Set before the instances are made, and in force until the end of the test.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "1000000000");
    // Each step is a few tokens long but has to go through a large operand. The string consists of
    // spaces, so `exec` and `token` scan it to its end without finding a token, and `search` finds
    // no exclamation mark.
    for (const char* step : {"60000 string pop", "s s copy pop", "s (!) search { pop pop } if pop", "s t eq pop",
                             "s cvx exec", "s token { pop pop } if", "a aload astore pop", "a a copy pop",
                             "200 { f execform } repeat", "30 { s cvn pop } repeat"}) {
        PsInstance instance(folder + "/lib");
        rip::mem_begin_source(instance.context, 1000);
        const std::string operands =
            "/s 60000 string def 0 1 59999 { s exch 32 put } for /t s length string def /a 30000 array def "
            "/f << /FormType 1 /BBox [0 0 1 1] /Matrix [1 0 0 1 9999 0] /PaintProc { pop } >> def ";
        // The same step must pass when repeated a little and be stopped when repeated often. For a
        // string of 60000 bytes, 9 rounds touch 540000 bytes, but 9999 rounds touch about 600
        // million.
        instance.runJob(operands + "9 { " + step + " } repeat (few) =");
        EXPECT_EQ(instance.takeOutput(), "few\n") << step;
        instance.runJob(operands + "9999 { " + step + " } repeat (all) =");
        EXPECT_EQ(instance.takeOutput().find("all"), std::string::npos) << step;
    }
}

TEST(PsJobs, interruptEndsTheRunningJobOnly) {
    PsInstance instance(folder + "/lib");
    rip::rip_interrupt(instance.context, rip::rip_status::interrupt); // between jobs: nothing to interrupt
    EXPECT_TRUE(instance.runJob("(a) ="));
    EXPECT_EQ(instance.takeOutput(), "a\n");
    // The first comparison makes sure that the operand stack isn't empty before its top is read.
    instance.context->config->poll = [](rip::rip_context* ctx) {
        if (ctx->op >= ctx->ostack && *ctx->op == rip::ps_value::of_int(1000))
            rip::rip_interrupt(ctx, rip::rip_status::interrupt);
    };
    // The count stops at 1000 and the loop goes on with that number on the stack. So a poll finds
    // it there however rarely it comes, and the loop can't end by itself.
    EXPECT_TRUE(instance.runJob("0 { dup 1000 lt { 1 add } if {} exec {} exec } loop"));
    EXPECT_EQ(instance.takeOutput().substr(0, 21), "%%[ Error: interrupt;");
}

TEST(PsJobs, theHostMayTellHowMuchMemoryThereIs) {
    PsInstance instance(folder + "/lib");
    // The job prints the size twice, from the operator and from the system parameter. Without a
    // callback the operator is undefined, so `stopped` catches the error and one line comes out
    // instead of two.
    const std::string job = "{ ramsize = currentsystemparams /RamSize get = } stopped { $error /errorname get = } if";
    instance.runJob(job);
    // 3 << 30 is 3221225472, more than a signed number of 32 bits can hold, so this also shows
    // that the size isn't cut on its way.
    instance.context->config->ram_size = [](rip::rip_context*) { return int64_t{3} << 30; };
    instance.runJob(job);
    EXPECT_EQ(instance.takeOutput(), "undefined\n3221225472\n3221225472\n");
}

TEST(PsJobs, quitAndStartjobReachTheServer) {
    PsInstance instance(folder + "/lib");
    // After `true 0 startjob` the definitions outlive the job, so `kept` is still there in the
    // next two. The job that defines `gone` is an ordinary one, and its end takes the name away
    // again.
    EXPECT_TRUE(instance.runJob("true 0 startjob pop /kept 5 def"));
    EXPECT_TRUE(instance.runJob("kept = /gone 6 def quit (never) ="));
    EXPECT_TRUE(instance.runJob("kept = /gone where ="));
    EXPECT_EQ(instance.takeOutput(), "5\n5\nfalse\n");
    rip::rip_quit_job_server(instance.context);
    EXPECT_FALSE(instance.isAlive());
    instance.feed("(nobody reads this) =");
    EXPECT_EQ(instance.takeOutput(), "");
    // Rebooting doesn't bring back a server that was told to quit.
    rip::rip_instance_reboot(instance.context);
    EXPECT_FALSE(instance.isAlive());
}

TEST(Engine, startsOnceAndStopsWithoutInstances) {
    PsInstance instance(folder + "/lib");
    // The constructor of PsInstance has already started the engine, so a second start is refused,
    // and so is stopping it while this instance exists.
    EXPECT_EQ(rip::rip_init(), rip::rip_status::unregistered);
    EXPECT_EQ(rip::rip_shutdown(), rip::rip_status::unregistered);
}

namespace {

// Programs of random tokens: every operator meets every kind of operand.
class RandomProgram {
public:
    explicit RandomProgram(uint32_t seed) : m_random(seed) {
        // A null pointer ends the list of tables, and a row without a name ends each table.
        for (const rip::operator_row* const* table = rip::operator_tables; *table; ++table)
            for (const rip::operator_row* row = *table; row->name; ++row)
                if (const std::string word = row->name; word != "quit" && word != "startjob")
                    m_operators.push_back(word);
    }
    std::string make(int tokens) {
        std::string text;
        // Every token runs in a procedure of its own under `stopped`, whose result is popped. What
        // the token leaves on the stack stays there as operands for the next ones.
        for (int i = 0; i < tokens; ++i)
            text += "{ " + token(3) + " } stopped pop\n"; // errors don't end it
        return text;
    }

private:
    // Gives 0 to n - 1, for n above 0. The sequence of mt19937 is fixed by the C++ standard while
    // that of the library's distributions isn't, so a seed means the same program everywhere.
    int below(int n) { return static_cast<int>(m_random() % static_cast<uint32_t>(n)); }
    std::string token(int depth) {
        // Entries that stand twice come twice as often. Brackets come without their partners, and
        // `a` and `b` stand for whatever an earlier token stored in them.
        static const char* const operands[] = {"0",
                                               "1",
                                               "-1",
                                               "2",
                                               "3",
                                               "7",
                                               "100",
                                               "1.5",
                                               "-0.5",
                                               "1e30",
                                               "2147483647",
                                               "-2147483648",
                                               "(abc)",
                                               "()",
                                               "(a b 1)",
                                               "<00ff80>",
                                               "/a",
                                               "/b",
                                               "/Length",
                                               "true",
                                               "false",
                                               "null",
                                               "mark",
                                               "[",
                                               "]",
                                               "<<",
                                               ">>",
                                               "matrix",
                                               "5 string",
                                               "3 array",
                                               "2 dict",
                                               "save",
                                               "currentfile",
                                               "userdict",
                                               "dup",
                                               "dup",
                                               "exch",
                                               "exch",
                                               "3 index",
                                               "currentdict",
                                               "gstate",
                                               "a",
                                               "b",
                                               "/a exch def",
                                               "/b exch def",
                                               "(%ram%x) (w) file",
                                               "(%ram%x) (r) file",
                                               "{}",
                                               "stopped",
                                               "count"};
        // One token in ten is a procedure, four are operands and five are operators. At depth 0
        // the procedure becomes an operand, which ends the recursion.
        switch (below(10)) {
        case 0:
            if (depth) {
                std::string text = "{";
                // Counting down to 0 inclusive gives one to five tokens, never an empty procedure.
                for (int i = below(5); i >= 0; --i)
                    text += " " + token(depth - 1);
                return text + " }";
            }
            [[fallthrough]];
        case 1:
        case 2:
        case 3:
        case 4:
            return operands[below(static_cast<int>(std::size(operands)))];
        default:
            return m_operators[static_cast<size_t>(below(static_cast<int>(m_operators.size())))];
        }
    }

    std::mt19937 m_random;
    std::vector<std::string> m_operators;
};

} // namespace

// The language tests with wrong bytes in them.
static std::string damagedProgram(uint32_t seed, const std::vector<std::string>& names) {
    std::mt19937 random(seed);
    // The choice depends on the number of files, so a new program in the folder changes what a
    // seed stands for.
    std::string text = platform::read_bytes(folder + "/" + names[random() % names.size()] + ".ps");
    // The first change falls on one of the first 100 bytes, the others follow at distances of 1 to
    // 200. Two thirds of them copy a byte from elsewhere in the text, which keeps the scanner
    // among plausible characters; the rest are arbitrary bytes.
    for (size_t i = random() % 100; i < text.size(); i += 1 + random() % 200)
        text[i] = random() % 3 ? text[random() % text.size()] : static_cast<char>(random());
    // Half of the programs switch binary tokens on, so that stray bytes from 128 to 159 are read
    // as the start of one.
    return (random() % 2 ? "1 setobjectformat " : "") + text;
}

// Set VEXA_RANDOM_PROGRAMS to a seed to look further; /tmp/random.ps is then the last program.
TEST(PsPrograms, random) {
    const char* wanted = getenv("VEXA_RANDOM_PROGRAMS");
    // A value that isn't a number counts as seed 0.
    uint32_t first = wanted ? static_cast<uint32_t>(atoi(wanted)) : 1;
    PsInstance instance(folder + "/lib");
    std::vector<std::string> names = programs();
    // Static, so that the callback can reach it without a capture.
    static thread_local int polls;
    auto poll = [](rip::rip_context* ctx) { // endless loops
        // The count stays below zero, so a program that catches the interrupt with `stopped` is
        // interrupted again at the next poll.
        if (--polls < 0)
            rip::rip_interrupt(ctx, rip::rip_status::interrupt);
    };
    for (uint32_t seed = first; seed < first + (wanted ? 300 : 100); ++seed) {
        // Odd seeds make programs of random tokens, even ones damage a file.
        std::string program = seed % 2 ? RandomProgram(seed).make(200) : damagedProgram(seed, names);
        SCOPED_TRACE(seed);
        // The file is written and closed before the job runs, so it survives a crash of that job.
        if (wanted)
            fprintf(stderr, "%u\n", seed), std::ofstream("/tmp/random.ps") << program;
        polls = 2000;
        if (!instance.isAlive()) {
            rip::rip_instance_destroy(&instance.context);
            ASSERT_TRUE(instance.start());
        }
        // A restart configures the instance anew and loses the callback, so it is set in each
        // round.
        instance.context->config->poll = poll;
        // The output isn't compared: the test is about the engine getting through.
        instance.runJob(program);
    }
}
