/*
 * Reads the PJL header in front of a job and finds out which language follows. readHeader takes
 * one statement per round: readTokens splits it, makeAttributes groups the tokens, and the result
 * is applied, until an ENTER statement names the language, the first bytes show it or the data
 * end. m_attributes collects the statements for getAttributes, while m_state holds the settings in
 * force, which return to its defaults when a job ends. The functions that look ahead must leave
 * the reader on the first byte that isn't theirs, as the language's own parser goes on there.
 */
#include "drunvexa/printjob/pjlparser.h"

#include "drunvexa/printjob/jobreader.h"

#include "controller/edlerror.h"
#include "controller/text/numbertext.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using CPjlAttributes = std::vector<IPJLParser::CPjlAttributeValue>;
using CPjlTokens = std::span<const CEDLString>;

constexpr int escapeByte = 0x1b;
// Drivers for serial lines put this byte (^D) before and behind each job.
constexpr std::string_view endOfTransmission = "\x04";
// Others fill up the printer's buffer with these.
constexpr std::string_view padding{"\0", 1};
// With these bytes (^A M) drivers begin a PostScript job whose control codes are quoted for a serial line.
constexpr std::string_view quotedJob = "\x01M";
// DOS puts this byte (^Z) behind files that it joins, and may fill up the last block behind it.
constexpr std::string_view endOfFile = "\x1a";
constexpr const char* unexpectedSequence = "Unexpected sequence while processing PJL";

[[noreturn]] void failPjl(const CJobReader& reader, const CEDLString& text) { throwError(errPJL, text, reader.tell()); }

CEDLString upperCased(CEDLString text) {
    stringToUpper(text);
    return text;
}

void skipWhitespace(CJobReader& reader) {
    for (int c = reader.peek(); c == ' ' || c == '\t' || c == '\r' || c == '\n'; c = reader.peek())
        reader.get();
}

// The words of these commands mean nothing to a printer.
bool isFreeText(const CEDLString& command) { return command == "COMMENT" || command == "ECHO"; }

// Drivers copy the titles of documents as they are, so a single quote in one (5" disk) is no error.
bool mayHoldTitle(CPjlTokens statement) {
    // Word 0 is PJL itself, so the command is word 1. Behind the end of a short statement the
    // words are empty and match no name.
    const auto wordAt = [statement](size_t i) { return i < statement.size() ? upperCased(statement[i]) : ""; };
    const CEDLString command = wordAt(1), setting = wordAt(2);
    return isFreeText(command) || command == "JOB" || command == "EOJ" ||
           (command == "SET" && (setting == "JOBNAME" || setting == "USERNAME" || setting == "JOBATTR"));
}

// Nothing is missing from a job whose data end within this statement, unlike one that ends within its header.
bool isEndOfJob(CPjlTokens statement, const CEDLString& pending) {
    // The command may not be a token yet: when the data end right behind "@PJL EOJ", the statement
    // holds only PJL, and EOJ is still pending.
    const CEDLString& command = statement.size() > 1 ? statement[1] : pending;
    return !statement.empty() && upperCased(command) == "EOJ";
}

// Reads the rest of a statement behind its "@". "=" and ":" are tokens of their own; quotes make one token of a text.
std::vector<CEDLString> readTokens(CJobReader& reader) {
    std::vector<CEDLString> tokens;
    CEDLString pending;
    bool quoted = false;
    const auto endToken = [&] {
        // A closing quote makes a token even of an empty text, so NAME="" gives NAME, = and an
        // empty token, and still counts as a pair.
        if (quoted || !pending.empty())
            tokens.push_back(std::exchange(pending, {}));
    };
    while (true) {
        // Drivers leave out the line end behind the last statement of a job.
        if (reader.peek() == escapeByte && !quoted && isEndOfJob(tokens, pending)) {
            // Outside quotes, an escape byte behind EOJ can only begin a universal exit. It is
            // consumed here, as the line end would be.
            if (!CPjlParser::skipUEL(reader))
                failPjl(reader, "Invalid tokens following PJL EOJ command\n");
            break;
        }
        const int c = reader.get();
        if (c == CJobReader::endOfData) {
            // Data that end in any other statement, or within quotes, were cut off.
            if (quoted || !isEndOfJob(tokens, pending))
                failPjl(reader, "Unexpected EOF while parsing a PJL statement");
            break;
        }
        // Of the pair \r\n the first byte ends the statement, and readHeader skips the second as
        // whitespace.
        if (c == '\r' || c == '\n') {
            // In JOBNAME="5" disk" the third quote opens a string that only the line end closes.
            // That is let through just for statements with free text or titles.
            if (quoted && !mayHoldTitle(tokens))
                failPjl(reader, "Unexpected end of line while parsing a PJL string");
            break;
        }
        if (c == '"') {
            endToken();
            quoted = !quoted;
        } else if (!quoted && (c == ' ' || c == '\t')) {
            endToken();
        } else if (!quoted && (c == '=' || c == ':')) {
            endToken();
            tokens.emplace_back(1, char(c));
        } else {
            pending += char(c);
        }
    }
    endToken();
    return tokens;
}

// Puts one space between tokens whatever stood there, so "a=b" in a comment comes out as "a = b".
CEDLString joinTokens(CPjlTokens tokens) {
    CEDLString text;
    for (const CEDLString& token : tokens)
        text += text.empty() ? token : " " + token;
    return text;
}

// Takes the tokens off from the front. LPARM : PCL SYMSET = ROMAN8 gives one attribute with the
// modifier LPARM:PCL, the name SYMSET and the value ROMAN8. Names in pairs and modifiers are put
// in upper case, while values stay as they came.
CPjlAttributes makeAttributes(const CEDLString& command, CPjlTokens tokens) {
    if (isFreeText(command))
        return {{{}, {}, joinTokens(tokens)}};
    // The span is captured by reference, so each call sees what is left of it.
    const auto isPair = [&tokens](std::string_view sign) { return tokens.size() >= 3 && tokens[1] == sign; };
    CPjlAttributes attributes;
    while (!tokens.empty()) {
        IPJLParser::CPjlAttributeValue& attribute = attributes.emplace_back();
        if (isPair(":")) {
            attribute.modifier = upperCased(tokens[0] + ":" + tokens[2]);
            tokens = tokens.subspan(3);
        }
        if (isPair("=")) {
            attribute.name = upperCased(tokens[0]);
            attribute.value = tokens[2];
            tokens = tokens.subspan(3);
            continue;
        }
        // Without a sign the first word is the name, and all the rest becomes one value. A single
        // word is a value without a name.
        if (tokens.size() > 1) {
            attribute.name = tokens[0];
            tokens = tokens.subspan(1);
        }
        attribute.value = joinTokens(tokens);
        break;
    }
    return attributes;
}

ePjlLanguage enterLanguage(CJobReader& reader, const CPjlAttributes& attributes) {
    constexpr std::pair<std::string_view, ePjlLanguage> languages[] = {
        {"PCLXL", ePjlPCLXL}, {"PCL", ePjlPCL5}, {"HPGL2", ePjlHPGL2}, {"PDF", ePjlPDF}, {"POSTSCRIPT", ePjlPostScript},
    };
    // The attribute's name isn't looked at, so "ENTER PCL" works like "ENTER LANGUAGE = PCL". More
    // than one attribute leaves this empty, which matches no language.
    const CEDLString entered = attributes.size() == 1 ? upperCased(attributes[0].value) : "";
    for (const auto& [name, language] : languages) {
        if (name != entered)
            continue;
        // The rest of the line end must go, so that the reader stands on the job's first byte.
        skipWhitespace(reader);
        // PRESCRIBE commands are skipped here only in front of PostScript; for the other languages
        // they stay in the job's data.
        while (language == ePjlPostScript && CPjlParser::skipPrescribe(reader))
            skipWhitespace(reader);
        return language;
    }
    failPjl(reader, "Unsupported Language encountered (" + entered + ")");
}

// A job that no statement has announced is known by its first bytes.
ePjlLanguage sniffLanguage(CJobReader& reader) {
    constexpr std::string_view xlHeader = ") HP-PCL XL;", bigEndianXLHeader = "( HP-PCL XL;";
    // readHeader has already skipped each universal exit, so this escape byte begins a PCL
    // command. Like the tests below, this one consumes nothing, and the language's parser gets its
    // header whole.
    if (reader.peek() == escapeByte)
        return ePjlPCL5;
    if (reader.startsWith("%!") || reader.startsWith(quotedJob))
        return ePjlPostScript;
    if (reader.startsWith("%PDF"))
        return ePjlPDF;
    if (reader.startsWith(xlHeader) || reader.startsWith(bigEndianXLHeader))
        return ePjlPCLXL;
    // From here on each way ends in an error. The skips only tell data that were cut off from
    // unknown bytes: ") HP" has 3 of the 11 bytes that must follow the bracket.
    const int first = reader.get();
    if (first == '%' && reader.skip(3) < 3)
        failPjl(reader, "Unexpected read size while sniffing % while processing PJL");
    if (first == ')' && size_t(reader.skip(xlHeader.size() - 1)) < xlHeader.size() - 1)
        failPjl(reader, "Unexpected read size while sniffing ')' while processing PJL");
    failPjl(reader, unexpectedSequence);
}

} // namespace

shared_ptr<IPJLParser> IPJLParser::create(const shared_ptr<IDrunVexa>& root) {
    return new CRCObjectSingle<CPjlParser>(root);
}

CPjlParser::CPjlParser(const shared_ptr<IDrunVexa>& root) : m_root(root) {
    if (!root)
        throwError(errBadArguments);
}

// PAPER gets no default, so getSetting returns nothing for it until a header or setPaper names
// one.
shared_ptr<CPjlParser> CPjlParser::createWithDefaults(const shared_ptr<IDrunVexa>& root) {
    const shared_ptr<CPjlParser> parser(new CRCObjectSingle<CPjlParser>(root));
    parser->setOrientation(false);
    parser->setCopies(1);
    parser->setDuplex(false);
    parser->setBinding(false);
    parser->setManualFeed(false);
    return parser;
}

// The copy gives the same settings but has no collected statements, so its getAttributes starts
// out empty. clone takes both.
shared_ptr<CPjlParser> CPjlParser::copyState() const {
    const shared_ptr<CPjlParser> parser(new CRCObjectSingle<CPjlParser>(m_root));
    parser->m_state = m_state;
    return parser;
}

shared_ptr<IPJLParser> CPjlParser::clone() const {
    const shared_ptr<CPjlParser> parser = copyState();
    parser->m_attributes = m_attributes;
    return parser;
}

bool CPjlParser::skipUEL(CJobReader& reader) { return reader.skipText(universalExit); }

bool CPjlParser::skipSeparator(CJobReader& reader) {
    if (skipUEL(reader) || reader.skipText(endOfTransmission) || reader.skipText(padding))
        return true;
    const int64_t start = reader.tell();
    // This byte separates only if nothing but padding follows up to the end of the data. Otherwise
    // the reader goes back, and the byte counts as part of what follows.
    if (!reader.skipText(endOfFile))
        return false;
    while (reader.skipText(padding)) {
    }
    if (reader.atEnd())
        return true;
    reader.seek(start);
    return false;
}

bool CPjlParser::skipPrescribe(CJobReader& reader) {
    if (!reader.skipText("!R!"))
        return false;
    while (true) {
        // findText stops in front of the word, which is why it is skipped on its own below.
        if (!reader.findText("EXIT"))
            failPjl(reader, "Unable to find PRESCRIBE exit");
        reader.skipText("EXIT");
        if (reader.atEnd())
            throwError(errRead);
        if (reader.skipText(";"))
            return true;
        if (reader.skipText(", E;")) {
            reader.skipText("\r");
            reader.skipText("\n");
            return true;
        }
        // The data must not end within what could be the longer form of the exit.
        if (reader.peek() == ',') {
            const int64_t comma = reader.tell();
            if (reader.skip(4) < 4)
                throwError(errRead);
            // The skipped bytes may hold the start of the real exit. In "EXIT,EXIT;" they are
            // ",EXI", and without the way back the search would miss the second EXIT.
            reader.seek(comma);
        }
    }
}

ePjlLanguage CPjlParser::parse(const shared_ptr<IInputPushbackStream>& stream) {
    if (!stream)
        throwError(errUndefined);
    CJobReader reader(CJobData::borrow(m_root, stream));
    try {
        parse(reader);
    } catch (const IEDLError&) {
        // The borrowed stream is put where the reader stopped after an error too, so the caller's
        // position agrees with what was parsed.
        reader.getData()->leaveStreamAt(reader.tell());
        throw;
    }
    reader.getData()->leaveStreamAt(reader.tell());
    return m_state.language;
}

// Does nothing between JOB and EOJ, so what one header in a job has set still holds for the next
// header in it.
void CPjlParser::endSettingsOfJob() {
    if (!m_state.isInJob)
        m_state.settings = m_state.defaults;
}

ePjlLanguage CPjlParser::parse(CJobReader& reader) {
    // Settings are reset in front of a header and not behind it, because they must stay readable
    // while the job itself is processed.
    endSettingsOfJob();
    m_state.language = readHeader(reader);
    return m_state.language;
}

ePjlLanguage CPjlParser::readHeader(CJobReader& reader) {
    while (true) {
        skipWhitespace(reader);
        if (reader.atEnd())
            return ePjlEndOfData;
        // One separator is taken per round, as whitespace may stand between them.
        if (skipSeparator(reader) || skipPrescribe(reader))
            continue;
        if (!reader.skipText("@"))
            return sniffLanguage(reader);
        const std::vector<CEDLString> tokens = readTokens(reader);
        if (tokens.empty() || tokens[0] != "PJL")
            failPjl(reader, "Missing PJL from @ statement");
        const CEDLString command = tokens.size() > 1 ? upperCased(tokens[1]) : "";
        // A bare "@PJL" does nothing. Leaving here also makes sure that there are the two tokens
        // that subspan(2) takes off.
        if (command.empty())
            continue;
        const CPjlAttributes attributes = makeAttributes(command, CPjlTokens(tokens).subspan(2));
        // ENTER ends the header and isn't stored, so getAttributes doesn't find it.
        if (command == "ENTER")
            return enterLanguage(reader, attributes);
        // This changes only the settings in force, so the value is gone after the job, unlike one
        // from set. If a name comes twice, the last value counts.
        if (command == "SET")
            for (const CPjlAttributeValue& setting : attributes)
                m_state.settings[setting.name] = setting.value;
        if (command == "JOB")
            for (const CPjlAttributeValue& attribute : attributes)
                if (attribute.name == "NAME")
                    m_state.jobName = attribute.value;
        if (command == "JOB" || command == "EOJ")
            m_state.isInJob = command == "JOB";
        // isInJob must be cleared before this call, which would otherwise keep the settings.
        if (command == "EOJ")
            endSettingsOfJob();
        // Statements pile up in their order over all headers that this parser reads, even when
        // their settings have ended.
        CPjlAttributes& stored = m_attributes[command];
        stored.insert(stored.end(), attributes.begin(), attributes.end());
    }
}

// Commands are stored in upper case and compared as they are. An empty name matches each
// attribute, and an unknown command gives an empty list.
CPjlAttributes CPjlParser::getAttributes(const CEDLString& command, const CEDLString& name) const {
    if (command.empty())
        throwError(errUndefined);
    CPjlAttributes found;
    if (const auto stored = m_attributes.find(command); stored != m_attributes.end()) {
        for (const CPjlAttributeValue& attribute : stored->second) {
            if (name.empty() || attribute.name == name)
                found.push_back(attribute);
        }
    }
    return found;
}

std::optional<CEDLString> CPjlParser::getSetting(const CEDLString& name) const {
    const auto found = m_state.settings.find(name);
    return found == m_state.settings.end() ? std::nullopt : std::optional(found->second);
}

// Only the setting is put in upper case, so the word must be given that way. A missing setting
// compares like an empty one.
bool CPjlParser::isSetTo(const CEDLString& name, std::string_view word) const {
    return upperCased(getSetting(name).value_or("")) == word;
}

// The value counts at once and, being a default as well, comes back after each job that overrides
// it.
void CPjlParser::set(const CEDLString& name, const CEDLString& value) {
    m_attributes["SET"].push_back({{}, name, value});
    m_state.settings[name] = m_state.defaults[name] = value;
}

void CPjlParser::setPaper(const CEDLString& paper) {
    if (paper.empty())
        throwError(errBadArguments);
    set("PAPER", paper);
}

void CPjlParser::setCopies(uint32_t copies) {
    if (copies == 0)
        throwError(errBadArguments);
    set("COPIES", std::to_string(copies));
}

void CPjlParser::removeAttributes(const CEDLString& command, const CEDLString& name) {
    if (command.empty())
        throwError(errUndefined);
    // The comparison is exact, so a name must be given as it was stored.
    std::erase_if(m_attributes[command], [&name](const CPjlAttributeValue& each) { return each.name == name; });
    if (command == "SET") {
        // Both maps must lose the name, or the default would bring the setting back in front of
        // the next header.
        m_state.settings.erase(name);
        m_state.defaults.erase(name);
    }
}

} // namespace DrunVexa
