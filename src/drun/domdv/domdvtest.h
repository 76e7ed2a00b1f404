// For tests of the DOM device: an engine instance whose pages come as DOM pages, and pages as short texts.
#pragma once

#include "drun/domdv/hostrecord.h"

#include "controller/edlerror.h"
#include "controller/edlstream.h"
#include "dom/dombrush.h"
#include "dom/domcolor.h"
#include "dom/domcolorspace.h"
#include "dom/domcompactgeometry.h"
#include "dom/domform.h"
#include "dom/domgroup.h"
#include "dom/dompage.h"
#include "dom/dompath.h"
#include "drunvexa/idrunvexa.h"
#include "drunvexa/pdfobject.h"
#include "rip/kernel/engine.h"
#include "rip/kernel/filesystem.h"
#include "rip/kernel/romfs.h"

#include <gtest/gtest.h>

#include <mutex>

namespace DrunVexa {

class CDOMDeviceTest : public testing::Test {
protected:
    void SetUp() override {
        static std::once_flag once;
        std::call_once(once, [] {
            rip::rip_start_record record;
            ASSERT_EQ(rip::rip_init(&record), rip::rip_status::ok);
        });
        m_context = rip::rip_instance_new(
            [](rip::rip_config& config, void* test) {
                config.host = test;
                config.output_types = domOutputTypes;
                config.message = [](rip::rip_context* ctx, const char* text, size_t length) {
                    static_cast<CDOMDeviceTest*>(ctx->config->host)->m_messages.append(text, length);
                };
                config.error_output = config.message;
            },
            this);
        ASSERT_TRUE(m_context);
        static const rip::fs_device devices[] = {rip::rom_device("%lib%"),
                                                 rip::rom_device("%resource%"),
                                                 rip::rom_device("%font%"),
                                                 {.name = "%ram%", .mount = rip::ram_mount},
                                                 {.name = "%temp%", .mount = rip::ram_mount},
                                                 {}};
        ASSERT_EQ(rip::rip_start(m_context, devices), 0);
        m_host.factory = m_root.get();
        m_host.objectStoreId = 1;
        m_context->capture = &m_host;
        run("\n");
        ASSERT_EQ(registerDOMDevices(m_context), rip::rip_status::ok);
        run("<< /OutputDevice (domdv) >> setpagedevice\n"
            "<< /BeginPage { pop 1 setflat false setstrokeadjust } >> setpagedevice\n");
    }
    void TearDown() override {
        m_host.page.reset();
        rip::rip_instance_destroy(&m_context);
    }

    void run(const std::string& text) { rip::rip_feed(m_context, text.data(), text.size()); }

    // Null when the program failed.
    shared_ptr<DIZ::IDOMFixedPage> draw(const std::string& program) {
        m_messages.clear();
        m_host.page.reset();
        run("<< /PageSize [612 792] >> setpagedevice\n" + program + "\nshowpage\n");
        return std::exchange(m_host.page, nullptr);
    }

    // What the page's group holds, in points.
    static std::string describe(const DIZ::IDOMFixedPage& page) {
        std::string text;
        describeChildren(*page.firstChild(), text);
        return text;
    }

    static void describeChildren(const DIZ::IDOMNode& node, std::string& text) {
        for (const DIZ::IDOMNode* child = node.firstChild(); child; child = child->nextSibling()) {
            if (child != node.firstChild())
                text += ' ';
            describeNode(*child, text);
        }
    }

    static std::string number(double value) {
        char text[40];
        snprintf(text, sizeof text, "%.6g", std::round(value * 1000) / 1000 + 0.0);
        return text;
    }
    static std::string point(const DIZ::Point& p) { return number(p.x) + "," + number(p.y); }
    static std::string matrix(const DIZ::Matrix& m) {
        return "[" + number(m.a) + " " + number(m.b) + " " + number(m.c) + " " + number(m.d) + " " + number(m.e) + " " +
               number(m.f) + "]";
    }

    static std::string describe(const DIZ::IDOMBrush& brush) {
        const auto* solid = dynamic_cast<const DIZ::IDOMSolidColorBrush*>(&brush);
        if (!solid)
            return "brush" + std::to_string(int(brush.getBrushType()));
        static const char* const names[] = {"RGB", "Gray",    "CMYK",    "sRGB", "sGray", "scRGB",
                                            "ICC", "Indexed", "DeviceN", "Lab",  "CMY"};
        const shared_ptr<DIZ::IDOMColorSpace> space = solid->getColor()->getColorSpace();
        std::string text = names[space->getColorSpaceType()];
        for (uint32_t i = 0; i < space->getNumComponents(); ++i)
            text += (i ? " " : "(") + number(solid->getColor()->getComponentValue(i));
        text += ")";
        if (brush.getOpacity() != 1)
            text += " alpha " + number(brush.getOpacity());
        return text;
    }

    static std::string describe(const DIZ::IDOMPathGeometry& geometry) {
        const DIZ::Matrix m = geometry.getTransform();
        std::string text = geometry.getFillRule() == DIZ::eFillNonZero ? "" : "evenodd ";
        DIZ::Point corner, opposite;
        bool horizontal, closed;
        if (geometry.isRectangle(corner, opposite, horizontal, closed) && !DIZ::getPointsList(geometry))
            return text + "R" + point(corner) + " " + point(opposite);
        const DIZ::CDOMPointsList points = DIZ::getSimpleElements(geometry, false);
        char last = 0;
        for (uint32_t i = 0; i < points.size(); ++i) {
            const char letter = "MZLC"[points.kind(i) & 3];
            if (points.kind(i) == DIZ::eEndPath)
                break;
            if (i > 0)
                text += ' ';
            if (letter != last || letter == 'M')
                text += letter;
            last = letter;
            if (letter != 'Z')
                text += point(m.map(points.point(i)));
        }
        return text;
    }

    static void describeNode(const DIZ::IDOMNode& node, std::string& text) {
        using namespace DIZ;
        if (const auto* path = dynamic_cast<const IDOMPathNode*>(&node)) {
            if (path->getFill())
                text += "fill " + describe(*path->getFill()) + " ";
            if (path->getStroke()) {
                text += "stroke " + describe(*path->getStroke()) + " ";
                if (path->getStrokeThickness() != 1)
                    text += "width " + number(path->getStrokeThickness()) + " ";
                if (path->getStrokeStartLineCap())
                    text += "cap " + std::to_string(path->getStrokeStartLineCap()) + " ";
                if (path->getStrokeLineJoin())
                    text += "join " + std::to_string(path->getStrokeLineJoin()) + " ";
                if (path->getStrokeMiterLimit() != 10)
                    text += "miter " + number(path->getStrokeMiterLimit()) + " ";
                if (path->isDashed()) {
                    text += "dash ";
                    for (double length : path->getStrokeDashArray())
                        text += number(length) + " ";
                    text += "at " + number(path->getStrokeDashOffset()) + " ";
                }
            }
            if (path->getBlendMode() != eBlendNormal)
                text += "blend " + std::to_string(path->getBlendMode()) + " ";
            if (path->getRenderTransform() != Matrix())
                text += matrix(path->getRenderTransform()) + " ";
            text += describe(*path->getGeometry());
        } else if (const auto* group = dynamic_cast<const IDOMGroup*>(&node)) {
            if (const auto* blended = dynamic_cast<const IDOMTransparencyGroup*>(&node)) {
                text += blended->getKnockout() ? "knockout " : "group ";
                if (blended->getOpacity() != 1)
                    text += "alpha " + number(blended->getOpacity()) + " ";
            }
            if (group->getClip())
                text += "clip " + describe(*group->getClip()) + " ";
            text += "{";
            describeChildren(node, text);
            text += "}";
        } else if (const auto* instance = dynamic_cast<const IDOMFormInstance*>(&node)) {
            text += "form " + matrix(concat(instance->getForm()->getMatrix(), instance->getRenderTransform())) + " {";
            describeChildren(*instance->getForm(), text);
            text += "}";
        } else {
            text += "node" + std::to_string(node.getNodeType());
        }
    }

    shared_ptr<IDrunVexa> m_root = IDrunVexa::create();
    CHostRecord m_host;
    rip::rip_context* m_context = nullptr;
    std::string m_messages;
};

} // namespace DrunVexa
