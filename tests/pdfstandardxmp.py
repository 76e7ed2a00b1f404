"""What pdfstandard asks of the XMP packets of PDF/A: each property is predefined, or its schema is described."""
import re
import xml.etree.ElementTree as xml

RDF = "{http://www.w3.org/1999/02/22-rdf-syntax-ns#}"
AIIM = "http://www.aiim.org/pdfa/ns/"
EXTENSION, SCHEMA, PROPERTY, TYPE = (f"{{{AIIM}{name}}}" for name in ("extension/", "schema#", "property#", "type#"))
XAP = "http://ns.adobe.com/xap/1.0/"

# PDF/A-1 goes by the edition of 2004, and the later parts by that of 2005.
PREDEFINED = {  # None: all properties of the schema
    AIIM + "id/": "part conformance amd corr rev",
    AIIM + "extension/": "schemas",
    "http://purl.org/dc/elements/1.1/": """contributor coverage creator date description format identifier language publisher
                                           relation rights source subject title type""",
    "http://ns.adobe.com/pdf/1.3/": "Keywords PDFVersion Producer",
    XAP: "Advisory BaseURL CreateDate CreatorTool Identifier MetadataDate ModifyDate Nickname Thumbnails",
    XAP + "mm/": """DerivedFrom DocumentID History LastURL ManageTo ManageUI ManagedFrom Manager ManagerVariant RenditionClass
                    RenditionOf RenditionParams SaveID VersionID Versions""",
    XAP + "rights/": "Certificate Marked Owner UsageTerms WebStatement",
    XAP + "bj/": "JobRef",
    XAP + "t/pg/": "MaxPageSize NPages",
    "http://ns.adobe.com/photoshop/1.0/": None, "http://ns.adobe.com/tiff/1.0/": None, "http://ns.adobe.com/exif/1.0/": None,
}
ADDED_LATER = {
    XAP: "Label Rating", XAP + "mm/": "InstanceID", XAP + "t/pg/": "Colorants Fonts PlateNames",
    "http://ns.adobe.com/exif/1.0/aux/": None, "http://ns.adobe.com/camera-raw-settings/1.0/": None,
    "http://ns.adobe.com/xmp/1.0/DynamicMedia/": None, "http://ns.adobe.com/xmp/Identifier/qual/1.0/": None,
}
DC, PDF = "{http://purl.org/dc/elements/1.1/}", "{http://ns.adobe.com/pdf/1.3/}"
INFORMATION = {  # entries of the information dictionary, and the properties that repeat them
    "/Title": DC + "title", "/Author": DC + "creator", "/Subject": DC + "description", "/Keywords": PDF + "Keywords",
    "/Producer": PDF + "Producer", "/Creator": f"{{{XAP}}}CreatorTool", "/CreationDate": f"{{{XAP}}}CreateDate",
    "/ModDate": f"{{{XAP}}}ModifyDate",
}
CONTAINERS = {DC + name: container for container, names in {
    "Alt": "title description rights", "Seq": "creator date",
    "Bag": "contributor language publisher relation subject type", "": "coverage format identifier source",
}.items() for name in names.split()}
DATE = re.compile(r"\d{4}(-\d\d(-\d\d(T\d\d:\d\d(:\d\d(\.\d+)?)?(Z|[+-]\d\d:\d\d))?)?)?")
VALUE_TYPES = set("""agentname any boolean choice colorant date dimensions font gpscoordinate guid integer job locale mimetype
                     propername rational real renditionclass resourceevent resourceref text thumbnail time uri url version xpath
                     cfapattern devicesettings flash oecf/sfr""".split())


def is_predefined(namespace, name, part):
    tables = [PREDEFINED, ADDED_LATER] if part > 1 else [PREDEFINED]
    return any(namespace in table and (table[namespace] is None or name in table[namespace].split()) for table in tables)


def split(tag):
    return tuple(tag[1:].split("}")) if tag[:1] == "{" else ("", tag)


def value_of(node, tag):
    """Takes an element or an attribute, of the node or of a description in it."""
    return next((text for one in node.iter() for text in (one.findtext(tag), one.get(tag)) if text), "").strip()


class Packet:
    def __init__(self, data):
        text = data[data.find(b"<"):].rstrip(b"\0")
        self.tree = xml.fromstring(text)
        descriptions = [one for packet in self.tree.iter(RDF + "RDF") for one in packet]
        self.properties = {split(tag) for one in descriptions for tag in [*one.attrib, *(child.tag for child in one)]
                           if not tag.startswith((RDF, "{http://www.w3.org/XML/"))}
        language_of = lambda item: item.get("{http://www.w3.org/XML/1998/namespace}lang", "x-default")
        self.tells_languages = all({language_of(item) for item in texts} - {"x-default"}
                                   for one in descriptions for texts in one.iter(RDF + "Alt"))
        self.described, self.types, self.used_types = set(), set(), set()
        for schemas in (found for one in descriptions for found in one.iter(EXTENSION + "schemas")):
            for entry in schemas.iter(RDF + "li"):
                namespace = value_of(entry, SCHEMA + "namespaceURI")
                for item in entry.iterfind(f".//{SCHEMA}property//{RDF}li") if namespace else []:
                    self.described.add((namespace, value_of(item, PROPERTY + "name")))
                    self.used_types.add(value_of(item, PROPERTY + "valueType"))
                self.types |= {value_of(item, TYPE + "type") for item in entry.iterfind(f".//{SCHEMA}valueType//{RDF}li")}

    def text_of(self, tag):
        for node in self.tree.iter(tag):
            return next((item.text or "" for item in node.iter(RDF + "li")), node.text or "")
        return ""

    def has_wrong_values(self):
        for node in self.tree.iter():
            found = next((name for name in ("Alt", "Seq", "Bag") if node.find(RDF + name) is not None), "")
            if CONTAINERS.get(node.tag, found) != found:
                return True
            if node.tag in (f"{{{XAP}}}{name}Date" for name in ("Create", "Modify", "Metadata")):
                if not DATE.fullmatch((node.text or "").strip()):
                    return True
        return False

    def has_unknown_types(self):
        words = lambda name: name.lower().replace("open choice of", "").replace("closed choice of", "").split()
        known = VALUE_TYPES | {"bag", "seq", "alt", "lang", "open", "closed", "of"} | {name.lower() for name in self.types}
        return any(not set(words(name)) <= known for name in self.used_types)


def check_packets(part, document, others, needs_languages, require):
    """Takes the packet of the document and those of its parts as bytes."""
    packets = []
    for data in [document, *others]:
        try:
            packets.append(Packet(data))
        except xml.ParseError:
            require(False, "an XMP packet is damaged")
    for packet in packets:
        described = packet.described | (packets[0].described if part > 1 else set())
        require(all(is_predefined(*one, part) or one in described for one in packet.properties),
                "an XMP property is neither predefined nor described")
        require(not packet.has_unknown_types(), "an XMP schema has an unknown type")
        require(not packet.has_wrong_values(), "an XMP property has a value of the wrong type")
        require(packet.tells_languages or not needs_languages, "a text in XMP has no language")
