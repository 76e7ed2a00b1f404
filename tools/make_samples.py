#!/usr/bin/env python3
"""Writes the samples that are no plain text. Each card has a red square one inch from the top left corner."""
import os
import struct
import zipfile

SAMPLES = os.path.join(os.path.dirname(__file__), '../samples')
UEL = b'\x1b%-12345X'


def pcl5():
    return (b'\x1bE\x1b&l2A\x1b&l0E'  # Letter paper without a top margin; the cursor starts 75 dots from the left edge.
            b'\x1b*r3U\x1b*v1S\x1b*p225x300Y\x1b*c300a300b5P'  # A square in the second colour of an RGB palette.
            b'\x1b*v0S\x1b(s1p18v0s0b4148T\x1b*p225x225YVexa reads PCL5'
            b'\x1b%1BSP4;PW2;PU;PR1016,-762;CI470;\x1b%0A'  # A circle in HP-GL/2.
            b'\x0c\x1bE')


def pclxl():
    def attribute(tag, layout, number, *values):
        return bytes([tag]) + struct.pack('<' + layout, *values) + bytes([0xf8, number])

    def byte(number, value):
        return attribute(0xc0, 'B', number, value)

    def array(number, data):
        return b'\xc8\xc0' + bytes([len(data)]) + data + bytes([0xf8, number])

    def brush(*rgb):
        return array(11, bytes(rgb)) + b'\x63'

    def box(*corners):
        return attribute(0xe1, '4H', 66, *corners)

    return b''.join([
        b') HP-PCL XL;2;0\n',
        attribute(0xd1, '2H', 137, 300, 300), byte(134, 0), b'\x41',  # BeginSession, in 300ths of an inch
        byte(40, 0), byte(37, 0), b'\x43',  # BeginPage, upright on Letter paper
        byte(3, 2), b'\x6a', byte(5, 0), b'\x79',  # RGB, and no pen
        brush(255, 0, 0), box(300, 300, 600, 600), b'\xa0',  # Rectangle
        brush(0, 0, 255), box(900, 300, 1200, 600), b'\x98',  # Ellipse
        array(168, b'Univers       Md'), attribute(0xc5, 'f', 166, 75), attribute(0xc1, 'H', 170, 14), b'\x6f',  # SetFont
        brush(0, 0, 0), attribute(0xd3, '2h', 76, 300, 225), b'\x6b',  # SetCursor
        *(array(171, bytes([letter])) + array(175, b'\x2d') + b'\xa8' for letter in b'Vexa'),  # Text
        b'\x44\x42'])  # EndPage, EndSession


def print_file():
    with open(os.path.join(SAMPLES, 'card.ps'), 'rb') as source:
        jobs = [(b'PCLXL', pclxl()), (b'PCL', pcl5()), (b'POSTSCRIPT', source.read())]
    return b''.join(UEL + b'@PJL JOB\n@PJL ENTER LANGUAGE=' + language + b'\n' + job + UEL + b'@PJL EOJ\n' + UEL
                    for language, job in jobs)


def write_xps(path, xps):
    package = 'http://schemas.openxmlformats.org/package/2006'
    types = {'rels': 'application/vnd.openxmlformats-package.relationships+xml',
             'fdseq': 'application/vnd.ms-package.xps-fixeddocumentsequence+xml',
             'fdoc': 'application/vnd.ms-package.xps-fixeddocument+xml',
             'fpage': 'application/vnd.ms-package.xps-fixedpage+xml'}
    parts = {
        '[Content_Types].xml': f'<Types xmlns="{package}/content-types">' + ''.join(
            f'<Default Extension="{ending}" ContentType="{kind}"/>' for ending, kind in types.items()) + '</Types>',
        '_rels/.rels': f'<Relationships xmlns="{package}/relationships">'
                       f'<Relationship Id="R1" Type="{xps}/fixedrepresentation" Target="/card.fdseq"/></Relationships>',
        'card.fdseq': f'<FixedDocumentSequence xmlns="{xps}"><DocumentReference Source="/card.fdoc"/></FixedDocumentSequence>',
        'card.fdoc': f'<FixedDocument xmlns="{xps}"><PageContent Source="/card.fpage"/></FixedDocument>',
        'card.fpage': f'''<FixedPage xmlns="{xps}" Width="480" Height="288" xml:lang="en">
  <Path Fill="#FF0000" Data="M 96,96 h 96 v 96 h -96 z"/>
  <Path Opacity="0.5" Data="M 288,96 h 96 v 96 h -96 z"><Path.Fill>
    <LinearGradientBrush MappingMode="Absolute" StartPoint="288,0" EndPoint="384,0"><LinearGradientBrush.GradientStops>
      <GradientStop Color="#0000FF" Offset="0"/><GradientStop Color="#00FFFF" Offset="1"/>
    </LinearGradientBrush.GradientStops></LinearGradientBrush>
  </Path.Fill></Path>
</FixedPage>'''}
    with zipfile.ZipFile(path, 'w') as archive:
        for name, text in parts.items():
            archive.writestr(zipfile.ZipInfo(name), text, zipfile.ZIP_DEFLATED)


for name, data in ('card.pcl', pcl5()), ('card.pxl', UEL + b'@PJL ENTER LANGUAGE=PCLXL\n' + pclxl() + UEL), ('cards.prn', print_file()):
    with open(os.path.join(SAMPLES, name), 'wb') as out:
        out.write(data)
write_xps(os.path.join(SAMPLES, 'card.xps'), 'http://schemas.microsoft.com/xps/2005/06')
write_xps(os.path.join(SAMPLES, 'card.oxps'), 'http://schemas.openxps.org/oxps/v1.0')
