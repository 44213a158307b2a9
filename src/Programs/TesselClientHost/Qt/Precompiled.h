// What nearly every Qt source includes.
#pragma once

#include <QAction>
#include <QApplication>
#include <QIcon>
#include <QMenu>
#include <QString>
#include <QTimer>
#include <QUrl>
#include <QWidget>
