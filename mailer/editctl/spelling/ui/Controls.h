/*
 * Makes widgets that carry an object name, and buttons that run an action when clicked.
 */
#pragma once

#include <QBoxLayout>
#include <QPushButton>
#include <functional>

#include "ui/base/Lng.h"

namespace mailer::editctl {

template <class Control>
Control* MakeNamed(const char* name) {
    auto* control = new Control;
    control->setObjectName(QLatin1String(name));
    return control;
}

inline QPushButton* AddActionButton(QBoxLayout& layout, const char* name, TextId caption,
                                    std::function<void()> action) {
    auto* button = MakeNamed<QPushButton>(name);
    button->setText(Lng(caption));
    /* Qt makes push buttons in a dialog auto-default; with that off, Enter goes to the button set
       as default. */
    button->setAutoDefault(false);
    QObject::connect(button, &QPushButton::clicked, button, std::move(action));
    layout.addWidget(button);
    return button;
}

}
