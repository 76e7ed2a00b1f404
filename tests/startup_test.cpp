// The product's own start-up library and job server: each case is a job of an instance that has just started.
#include "platform/testhost.h"
#include "rip/kernel/context.h"
#include "rip/kernel/engine.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/romfs.h"

#include <gtest/gtest.h>

#include <mutex>
#include <string>
#include <thread>
#include <vector>

using namespace rip;

namespace {

// An instance on the packed files and a memory device.
struct Instance {
    // The library is set up once, then the instance is configured, started on the devices and
    // given a blank. The member more is set in the initializer list because the configuration
    // callback reads it while this body runs, and output is already constructed for text that
    // comes during the start.
    explicit Instance(void (*more)(rip_config&) = nullptr) : more(more) {
        static std::once_flag once;
        // Tests make instances on several threads at once, but the library is initialized for the
        // whole process. The flag is spent after the first instance, so a test that shuts the
        // library down has to initialize it again itself.
        std::call_once(once, [] { (void)rip_init(); });
        // rip_start gets a pointer without a count, so the empty entry has to stay last.
        const fs_device devices[] = {rom_device("%lib%"),
                                     rom_device("%font%"),
                                     rom_device("%resource%"),
                                     rom_device("%ttfont%"),
                                     rom_device("%tounicode%"),
                                     {.name = "%ram%", .mount = ram_mount},
                                     {.name = "%temp%", .mount = ram_mount},
                                     {}};
        // The callback can't capture, as it is passed as a plain function, so the object travels
        // through the last argument as self.
        ctx = rip_instance_new(
            [](rip_config& config, void* self) {
                // Lets the output callback below, which gets only a context, find its way back to
                // this object.
                config.host = self;
                // Both channels append to the same string, so a case can compare what a job prints
                // and the error lines in the order in which they came.
                config.message = config.error_output = [](rip_context* ctx, const char* text, size_t length) {
                    // A null text is replaced because append must not get a null pointer. It has
                    // to come with a length of 0, as there is nothing behind the empty string to
                    // read.
                    static_cast<Instance*>(ctx->config->host)->output.append(text ? text : "", length);
                };
                // Runs after the settings above, so a test can replace them, and before rip_start,
                // so it can choose what has to be known at the start, such as the memory to
                // reserve.
                if (auto* more = static_cast<Instance*>(self)->more)
                    more(config);
            },
            this);
        // The blank is white space to PostScript and adds nothing to the first job. What the start
        // prints is in output by the end of the constructor, and some tests look at it without
        // running a job.
        if (ctx && rip_start(ctx, devices) == 0)
            rip_feed(ctx, " ", 1);
    }
    // The destroyed callback of the configuration is called from here, so whatever it writes to
    // must outlive the instance.
    ~Instance() { rip_instance_destroy(&ctx); }

    // Runs one job to its end and returns just what that job printed, since the text of the start
    // and of earlier jobs is cleared first. The instance lives on, so a later call meets whatever
    // this job has changed for good.
    std::string run(const std::string& job) {
        output.clear();
        rip_feed(ctx, job.data(), job.size());
        // This is the end-of-file up to which a failed job is flushed. Without it the next call's
        // text would belong to the same job.
        rip_end_input(ctx);
        return output;
    }

    rip_context* ctx = nullptr;
    std::string output;
    void (*more)(rip_config&); // edits the configuration
};

// The order matters, as the cases run one after another on one instance and some read what an
// earlier one left. A job behind exitserver puts /mine 2 into userdict, so the next one prints 2
// for mine, then 4 for the mark and three numbers. Insert a case only where it doesn't part or
// disturb such a chain.
const struct {
    // The output is compared whole, so an empty one demands silence. In the case that reads
    // %ram%page, the last 64 bytes are the 8 by 8 pixels, top row first. Bytes 56 and 63, the
    // bottom corners, are 255, so the square that the job before painted at the origin is gone.
    // Byte 7, top right, is 0 from the job's own square, and byte 0 is 255.
    std::string job, output;
} cases[] = {
    {"(hello) =", "hello\n"},
    {"1 0 div", "%%[ Error: undefinedresult; OffendingCommand: div ]%%\n"
                "%%[ Flushing: rest of job (to end-of-file) will be ignored ]%%\n"},
    {"/nothere load", "%%[ Error: undefined; OffendingCommand: /nothere load ]%%\n"
                      "%%[ Flushing: rest of job (to end-of-file) will be ignored ]%%\n"},
    // Nothing that a job does stays, unless it leaves the server's protection.
    {"/mine 1 def systemdict /mine known = userdict /mine known =", "false\ntrue\n"},
    {"userdict /mine known = errordict /handleerror { (own handler) = } put foo",
     "false\nown handler\n%%[ Flushing: rest of job (to end-of-file) will be ignored ]%%\n"},
    {"foo", "%%[ Error: undefined; OffendingCommand: foo ]%%\n%%[ Flushing: rest of job (to end-of-file) will be "
            "ignored ]%%\n"},
    {"(a) = quit (b) =", "a\n"},
    // Such a job may leave a save open, too.
    {"serverdict begin 0 exitserver userdict /before 2 put userdict /mine save put userdict /after 2 put",
     "%%[ exitserver: permanent state may be changed ]%%\n"},
    {"userdict /before known = userdict /after known = vmstatus pop pop =", "true\nfalse\n1\n"},
    {"serverdict begin 0 exitserver save", "%%[ exitserver: permanent state may be changed ]%%\n"},
    {"vmstatus pop pop =", "1\n"},
    {"(a) = stop (b) =", "a\n"},
    {"serverdict begin 0 exitserver userdict /mine 2 put", "%%[ exitserver: permanent state may be changed ]%%\n"},
    {"mine = mark 1 2 3 count =", "2\n4\n"},
    {"count = countdictstack = vmstatus pop pop =", "0\n3\n1\n"},
    {"true 0 startjob = currentglobal =", "true\nfalse\n"},
    {"{ 0 true startjob } stopped { $error begin errorname = command = newerror false def end } if clear",
     "typecheck\nstartjob\n"},
    // A job may break the handling of its own errors.
    {"errordict { pop errordict exch { nix pop } put } forall nix",
     "%%[ Error: execstackoverflow; OffendingCommand: --nostringval-- ]%%\n"},
    {"errordict /undefined { nix } put { nix } stopped = $error /errorname get =", "true\nexecstackoverflow\n"},
    {"errordict /undefined undef { nix } stopped =",
     "%%[ Error: undefined; OffendingCommand: nix ]%%\n"
     "%%[ Flushing: rest of job (to end-of-file) will be ignored ]%%\n"},
    {"userdict readonly pop statusdict noaccess pop", ""},
    {"userdict wcheck = statusdict rcheck =", "true\ntrue\n"},
    {"serverdict begin 0 exitserver 1 /kept defineusername", "%%[ exitserver: permanent state may be changed ]%%\n"},
    // A binary token ends the name before it.
    {"/three 3 def 4 <74687265659201> cvx exec =", "7\n"},
    {"1 setobjectformat 200 /passing defineusername <93c8> cvx exec =", "passing\n"},
    {"1 setobjectformat 200 /other defineusername <9301 93c8> cvx exec = =", "other\nkept\n"},
    {"1 1 4 { setobjectformat (%ram%o) (w) file dup 3.25 0 writeobject closefile (%ram%o) (r) file token pop exec "
     "=print } "
     "for",
     "3.253.253.253.25"},
    // An error that the job has caught is none of the server's.
    {"{ 1 0 div } stopped clear quit", ""},
    {"(Standard*) { = quit } 40 string /Encoding resourceforall", "StandardEncoding\n"},
    // A job can't stop those that follow, whatever it does to the server's dictionaries or to the end of a page.
    {"serverdict readonly pop", ""},
    {"serverdict /unencapsulate undef serverdict /serversave null put", ""},
    {"userdict /serverdict 5 put /$error 5 def 1 0 div",
     "%%[ Error: undefinedresult; OffendingCommand: div ]%%\n"
     "%%[ Flushing: rest of job (to end-of-file) will be ignored ]%%\n"},
    {"<< /EndPage { stop } >> setpagedevice", ""},
    {"vmstatus pop pop = currentpagedevice /PageSize get ==", "1\n[ 612 792 ] \n"},
    // Nor does it leave marks on their pages.
    {"serverdict begin 0 exitserver true setglobal << /PageSize [ 8 8 ] /OutputDevice "
     "(fileband;roll;dpi=72;bits=8;format=vexaraw;filename=%%ram%%page) >> setpagedevice",
     "%%[ exitserver: permanent state may be changed ]%%\n"},
    {"0 0 4 4 rectfill", ""},
    {"4 4 4 4 rectfill showpage (%ram%page) (r) file 200 string readstring pop "
     "dup length 64 sub 64 getinterval [ exch { } forall ] dup 56 get = dup 63 get = dup 7 get = 0 get =",
     "255\n255\n0\n255\n"},
    {"serverdict begin 0 exitserver serverdict /setdefaultdevice get exec",
     "%%[ exitserver: permanent state may be changed ]%%\n"},
    // Limits and the status dictionary
    {"<< /MaxDictStack 5 >> setuserparams { 3 { 1 dict begin } repeat } stopped = $error /errorname get =",
     "true\ndictstackoverflow\n"},
    {"statusdict /jobname (a) put statusdict /jobname undef statusdict /jobname known =", "false\n"},
    {"(a) /ReusableStreamDecode filter dup read pop pop dup read pop dup status = dup closefile status =",
     "true\nfalse\n"},
    // A job's own version of an operator that is written in PostScript
    {"/setpattern { (own) = setpattern } bind def { 5 setpattern } stopped = $error /errorname get =",
     "own\ntrue\ntypecheck\n"},
    {"/findfont { dup = findfont } bind def /Courier findfont /FontName get =", "Courier\nCourier\n"},
    {"/handleerror { (own) = handleerror } bind def { nix } stopped { handleerror } if",
     "own\n%%[ Error: undefined; OffendingCommand: nix ]%%\n"},
    {"/handleerror { handleerror } bind def nix", "%%[ Error: undefined; OffendingCommand: nix ]%%\n%%[ Flushing: rest "
                                                  "of job (to end-of-file) will be ignored ]%%\n"},
    // The library doesn't use what a job has made of an operator.
    {"/length 5 def /index 6 def /dict 7 def /get 8 def /findresource { pop findfont } def /Courier-Bold findfont type "
     "=",
     "dicttype\n"},
    {"[ /true /false /null /systemdict /userdict /$error /errordict /FontDirectory /exch ] { { (own) = 7 } def } "
     "forall "
     "/Courier-Oblique 5 selectfont currentfont /FontName get = /Times-Italic findfont type = "
     "(Standard*) { = } 40 string /Encoding resourceforall { /None /ProcSet findresource } stopped = nix",
     "Courier-Oblique\ndicttype\nStandardEncoding\ntrue\n%%[ Error: undefined; OffendingCommand: nix ]%%\n"
     "%%[ Flushing: rest of job (to end-of-file) will be ignored ]%%\n"},
    {"/Resources 5 def /EncodingDirectory 6 def /Mine [ /a ] /Encoding defineresource pop /Mine findencoding 0 get = "
     "/Times-Bold findfont type = Resources =",
     "a\ndicttype\n5\n"},
    {"/initgraphics { (own) = } def << >> setpagedevice showpage", ""},
    {"/exec { exec } bind def /loop { loop } bind def /cvs { cvs } bind def /exit { exit } bind def /begin { begin } "
     "bind def "
     "/Courier-Bold findfont /FontName get = (ISOL*) { = } 40 string /Encoding resourceforall",
     "Courier-Bold\nISOLatin1Encoding\n"},
    // Printing
    {"[ 1 2.5 /a (b) { x /y } true null ] ==", "[ 1 2.5 /a (b) { x /y } true -null- ] \n"},
    {"<< /a 1 >> == << >> == (a) 0 () putinterval (x) noaccess ==", "-dictionary- \n<< >> \n-string- \n"},
    {"300 string 0 1 299 { 1 index exch 120 put } for cvx exec",
     "%%[ Error: undefined; OffendingCommand: " + std::string(300, 'x') +
         " ]%%\n%%[ Flushing: rest of job (to end-of-file) will be ignored ]%%\n"},
    // Resources
    {"/StandardEncoding findencoding 65 get = AdobeGlyphList /AE get = VexaGlyphEncoding /bullet get =",
     "A\n198\n127\n"},
    {"/CMap /Category findresource pop << /GenericResourcePathSep () >> setsystemparams currentsystemparams "
     "/GenericResourcePathSep get == "
     "/Hankaku /CMap resourcestatus = << /GenericResourcePathSep (/) >> setsystemparams",
     "() \nfalse\n"},
    {"/Foo [ 1 ] /Encoding resourcestatus = /DefaultRGB /ColorSpace findresource 0 get =", "false\nDeviceRGB\n"},
    {"300 string cvn dup /Encoding resourcestatus = dup /CIDFont resourcestatus = /Font resourcestatus =",
     "false\nfalse\nfalse\n"},
    {"/Nix /ProcSet findresource", "%%[ Error: undefinedresource; OffendingCommand: findresource ]%%\n"
                                   "%%[ Key: Nix; Category: ProcSet ]%%\n"
                                   "%%[ Flushing: rest of job (to end-of-file) will be ignored ]%%\n"},
    {"{ /Nix /ProcSet findresource } stopped $error /errorname get = $error /newerror false put",
     "undefinedresource\n"},
    {"/Adobe-Japan1-2--90ms-RKSJ-H /CIDRemap findresource 2404 2 getinterval { = } forall", "136\n234\n"},
    {"(UniJIS-UTF16*) { = } 40 string /CMap resourceforall", "UniJIS-UTF16-H\nUniJIS-UTF16-V\n"},
    // For the document side
    {"(Arial,Bold) tscfauxoptions { = } forall", "Arial Bold\nArialBold\n"},
};
// A mismatch doesn't end the loop, but as jobs build on earlier ones, one failure can bring on
// others: look at the first.
TEST(Startup, jobs) {
    Instance instance;
    for (const auto& c : cases)
        EXPECT_EQ(instance.run(c.job), c.output) << c.job;
    // Even after all the errors and the damage to the server's dictionaries, the instance must
    // still be there.
    EXPECT_TRUE(rip_instance_alive(instance.ctx));
}

TEST(Startup, passwordsGuardTheServerAndItsParameters) {
    Instance instance;
    rip_config& config = *instance.ctx->config;
    // The instance has already started, so the passwords are set in its running system as well as
    // in the configuration.
    config.system_params_password = instance.ctx->system->system_params_password = "secret";
    config.start_job_password = instance.ctx->system->start_job_password = "42";
    // The first five lines answer the array in order: 41 fits neither password, 42 fits as a
    // number and as a string, (secret) fits, and the name /secret doesn't. Then startjob with 41
    // yields false, setsystemparams without a password stops, and with the password it goes
    // through.
    EXPECT_EQ(instance.run("[ 41 42 (42) (secret) /secret ] { statusdict /checkpassword get exec = } forall "
                           "true 41 startjob = { << /JobTimeout 9 >> setsystemparams } stopped = "
                           "{ << /Password (secret) /JobTimeout 9 >> setsystemparams } stopped ="),
              "false\ntrue\ntrue\ntrue\nfalse\nfalse\ntrue\nfalse\n");
    // The password becomes the number 7. In the loop, 3 -1 roll lifts the array's element over the
    // mark and /Password to make it the key's value. The old password now stops, and 7 is
    // accepted. clear removes what a refused call leaves on the stack.
    EXPECT_EQ(instance.run("<< /Password (secret) /SystemParamsPassword 7 >> setsystemparams "
                           "[ (secret) 7 ] { << /Password 3 -1 roll >> { setsystemparams } stopped = clear } forall"),
              "true\nfalse\n");
}

TEST(Startup, theHostHearsOfJobs) {
    // Static, because the callbacks are plain functions and can't capture a local variable.
    static std::string heard;
    {
        // The inner block ends the instance before the final comparison, which expects to find
        // "destroyed".
        Instance instance;
        rip_config& config = *instance.ctx->config;
        config.job_state_changed = [](rip_context*, job_state state) {
            if (state == job_state::flushing)
                heard += "flushing ";
        };
        config.job_name_changed = [](rip_context*, ps_value name) {
            // The text is added as it is, so the blank in (mine ) separates it from the next word.
            // After undef the value is no string, which gives "nameless ".
            heard += ps_is_string(name) ? name.as<ps_string>()->text() : "nameless ";
        };
        config.destroyed = [](rip_context*) { heard += "destroyed"; };
        config.ram_size = [](rip_context*) { return int64_t{4096}; };
        // flushfile on the job's own file reads away the rest, so (skipped) is never printed and
        // the host hears of the flushing.
        EXPECT_EQ(instance.run("statusdict /jobname (mine ) put statusdict /jobname undef "
                               "currentsystemparams /RamSize get = currentfile flushfile (skipped) ="),
                  "4096\n");
    }
    EXPECT_EQ(heard, "mine nameless flushing destroyed");
}

TEST(Startup, copiedOperatorsAreFreed) {
    Instance instance;
    // Each round puts a copy of the operator below 1 and 2, rolls it to the top, executes it and
    // pops the sum, so the stack ends as it began.
    const std::string job = "1000 { /add load cvlit cvx 1 2 3 -1 roll exec pop } repeat";
    // The first run takes up whatever is allocated only once, so that the second shows just what
    // each run leaves behind.
    instance.run(job);
    const uint64_t before = mem_bytes_in_use(instance.ctx);
    EXPECT_EQ(instance.run(job), "");
    // With 1000 rounds, even ten bytes lost in each would reach the limit.
    EXPECT_LT(mem_bytes_in_use(instance.ctx), before + 10000);
}

TEST(Startup, errorsCanGoToAFile) {
    Instance instance([](rip_config& config) { config.error_file = "%ram%errors"; });
    // The string has room for 9 characters but only 4 come back, so the file holds nothing else.
    // The text must not reach the output callback too, or it would appear twice.
    EXPECT_EQ(instance.run("(%stderr) (w) file dup (lost) writestring flushfile "
                           "(%ram%errors) (r) file 9 string readstring pop ="),
              "lost\n");
}

TEST(Startup, theHostShowsAndHidesLayers) {
    // The page is one black square in a layer that the document turns off, and the job prints the
    // last byte of the image file: 255 if the square is hidden, 0 if it is painted. The blanks
    // after EMC count towards the stream's Length of 31, so an editor must not trim them.
    const std::string job = R"(
        << /OutputDevice (filepage;bits=8;format=tiff;dpi=72;width=8p;height=8p;filename=%%ram%%page)
           /PageSize [ 8 8 ] >> setpagedevice
        (%PDF-1.5
1 0 obj <</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R]/D<</OFF[5 0 R]>>>>>> endobj
2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 8 8]/Contents 4 0 R/Resources<</Properties<</L 5 0 R>>>>>> endobj
4 0 obj <</Length 31>> stream
/OC /L BDC 0 0 8 8 re f EMC    
endstream endobj
5 0 obj <</Type/OCG/Name\(L\)>> endobj
trailer <</Root 1 0 R>>
) << >> /ReusableStreamDecode filter PDFrun
        (%ram%page) (r) file 9999 string readstring pop dup length 1 sub get =)";
    // The line breaks around the number make sure that it is a whole line and not the end of a
    // longer number. With no callback, the document's own setting hides the layer.
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "\n255\n", Instance().run(job));
    Instance instance([](rip_config& config) {
        // Overrules the document for every layer. The returned status says that the host has
        // decided.
        config.layer_visible = [](rip_context*, pdf_document*, ps_value, bool* visible) {
            *visible = true;
            return rip_status::handled;
        };
    });
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "\n0\n", instance.run(job));
}

TEST(Startup, aJobThatFillsAllMemoryWithItsDictionariesIsReported) {
    // Only 64 MB, so that the endless loop runs out of memory soon.
    Instance instance([](rip_config& config) { config.reserve_size = [] { return uint64_t{64} << 20; }; });
    // The first 20 characters end after "VMerror; ". The command that follows is left open, as
    // memory may run out in dict or in begin.
    EXPECT_EQ(instance.run("{ 1 dict begin } loop").substr(0, 20), "%%[ Error: VMerror; ");
    // The memory has to be given back, or the next job couldn't run.
    EXPECT_EQ(instance.run("(next) ="), "next\n");
}

TEST(Startup, memoryIsReportedOnRequest) {
    const auto reserve = [](rip_config& config) { config.reserve_size = [] { return uint64_t{256} << 20; }; };
    // Nothing is reported by default. This instance also uses up the constructor's one-time
    // initialization, which would otherwise come after the shutdown below and initialize the
    // library a second time.
    EXPECT_EQ(Instance(reserve).output, "");
    // The option belongs to the library and not to an instance, so it takes a shutdown and a new
    // start. The temporary instance above is gone by now. These steps are asserted because the
    // rest makes no sense without them.
    ASSERT_EQ(rip_shutdown(), rip_status::ok);
    ASSERT_EQ(rip_init({.reports_memory = true}), rip_status::ok);
    EXPECT_EQ(Instance(reserve).output, "Mem reserved for Drun = 256 MBytes\n");
    ASSERT_EQ(rip_shutdown(), rip_status::ok);
    // Later tests expect the default library, and the constructor won't initialize it again.
    ASSERT_EQ(rip_init(), rip_status::ok);
}

TEST(Startup, theEnvironmentNamesTheFirstFile) {
    // The first pair is spelled out so that the type of the list can be deduced. An empty name
    // counts like an unset one here: the start stays silent, as it does with init.ps, while a file
    // that doesn't exist must give a message.
    for (const auto& [name, isFound] : {std::pair{"", true}, {"%lib%init.ps", true}, {"%lib%nonesuch", false}}) {
        // Has to stand before the instance, which starts while the variable is set. The old value
        // returns at the end of each round.
        const platform::scoped_environment setting("DRUNINIT", name);
        EXPECT_EQ(Instance().output.empty(), isFound) << name;
    }
}

// Instances share the unpacked files and nothing else.
TEST(Startup, instancesInThreads) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([] {
            // Made inside the thread, so that the starts overlap as well as the jobs. All threads
            // use the same names, such as /mine and %ram%o, so a shared dictionary or memory
            // device could show up as wrong output.
            Instance instance;
            for (const auto& c : cases)
                EXPECT_EQ(instance.run(c.job), c.output) << c.job;
        });
    // A thread that is still joinable when the vector is destroyed would terminate the program.
    for (std::thread& thread : threads)
        thread.join();
}

} // namespace
