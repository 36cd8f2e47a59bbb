"""Writes office files with comments and tracked changes, as LibreOffice saves them.

Runs inside the Python that knows `uno` (Debian: python3-uno). `make_samples.py` starts it.
"""

import subprocess
import sys
import tempfile
import time
from pathlib import Path

import uno
from com.sun.star.awt import Point, Size
from com.sun.star.beans import PropertyValue
from com.sun.star.connection import NoConnectException

NAME = "Tattle"
FILTERS = {
    "odt": "writer8",
    "docx": "MS Word 2007 XML",
    "pdf": "writer_pdf_Export",
    "ods": "calc8",
    "xlsx": "Calc MS Excel 2007 XML",
    "odp": "impress8",
    "pptx": "Impress MS PowerPoint 2007 XML",
}


def values(**named):
    return tuple(PropertyValue(name, 0, value, 0) for name, value in named.items())


def connect(port):
    local = uno.getComponentContext()
    resolver = local.ServiceManager.createInstanceWithContext("com.sun.star.bridge.UnoUrlResolver", local)
    for _ in range(120):
        try:
            return resolver.resolve(f"uno:socket,host=127.0.0.1,port={port};urp;StarOffice.ComponentContext")
        except NoConnectException:
            time.sleep(0.5)
    raise SystemExit("LibreOffice did not start.")


def name_the_author(context):
    """Tracked changes carry the name that stands in the settings."""
    provider = context.ServiceManager.createInstanceWithContext(
        "com.sun.star.configuration.ConfigurationProvider", context
    )
    settings = provider.createInstanceWithArguments(
        "com.sun.star.configuration.ConfigurationUpdateAccess", values(nodepath="/org.openoffice.UserProfile/Data")
    )
    settings.givenname = NAME
    settings.sn = "Author"
    settings.initials = "TA"
    settings.commitChanges()


def describe(document):
    properties = document.DocumentProperties
    properties.Author = properties.ModifiedBy = f"{NAME} Author"
    properties.Title = properties.Description = f"{NAME} title"
    properties.UserDefinedProperties.addProperty("Client", 128, f"{NAME} client")


def save(document, folder, *extensions):
    describe(document)
    for extension in extensions:
        document.storeToURL((folder / f"office.{extension}").as_uri(), values(FilterName=FILTERS[extension]))
    document.close(True)


def write_text(desktop, picture, folder):
    document = desktop.loadComponentFromURL("private:factory/swriter", "_blank", 0, values(Hidden=True))
    text = document.Text
    text.setString("Shown first. Dropped Tattle words. Shown last.")
    document.RecordChanges = True
    cursor = text.createTextCursor()
    cursor.gotoStart(False)
    cursor.goRight(len("Shown first."), False)
    cursor.goRight(len(" Dropped Tattle words."), True)
    cursor.setString("")
    cursor.gotoEnd(False)
    text.insertString(cursor, " Shown later.", False)
    cursor.gotoStart(False)
    cursor.goRight(5, True)
    cursor.CharWeight = 150.0
    document.RecordChanges = False

    comment = document.createInstance("com.sun.star.text.textfield.Annotation")
    comment.Author, comment.Initials, comment.Content = f"{NAME} Author", "TA", f"{NAME} comment"
    cursor.gotoEnd(False)
    text.insertTextContent(cursor, comment, False)

    graphic = document.createInstance("com.sun.star.text.TextGraphicObject")
    graphic.Graphic = load_picture(picture)
    graphic.setSize(Size(2400, 1600))
    text.insertTextContent(cursor, graphic, False)
    # a printed document shows dropped text as well
    document.ShowChanges = False
    save(document, folder, "odt", "docx", "pdf")


def write_table(desktop, folder):
    document = desktop.loadComponentFromURL("private:factory/scalc", "_blank", 0, ())
    sheet = document.Sheets.getByIndex(0)
    sheet.getCellByPosition(0, 0).String = "Shown"
    sheet.getCellByPosition(0, 1).Formula = "=6*7"
    sheet.getCellByPosition(1, 0).String = f"{NAME} before"
    dispatcher = context.ServiceManager.createInstanceWithContext("com.sun.star.frame.DispatchHelper", context)

    # changes are only followed when they are typed
    def do(command, **arguments):
        dispatcher.executeDispatch(document.CurrentController.Frame, f".uno:{command}", "", 0, values(**arguments))

    do("TraceChangeMode", TraceChangeMode=True)
    do("GoToCell", ToPoint="B1")
    do("EnterString", StringName="Shown later")
    sheet.Annotations.insertNew(sheet.getCellByPosition(0, 0).CellAddress, f"{NAME} comment")
    save(document, folder, "ods", "xlsx")


def write_slides(desktop, picture, folder):
    document = desktop.loadComponentFromURL("private:factory/simpress", "_blank", 0, values(Hidden=True))
    slide = document.DrawPages.getByIndex(0)
    shape = document.createInstance("com.sun.star.drawing.TextShape")
    slide.add(shape)
    shape.setSize(Size(8000, 2000))
    shape.setPosition(Point(1000, 1000))
    shape.String = "Shown"
    graphic = document.createInstance("com.sun.star.drawing.GraphicObjectShape")
    slide.add(graphic)
    graphic.Graphic = load_picture(picture)
    graphic.setSize(Size(2400, 1600))
    comment = slide.createAndInsertAnnotation()
    comment.Author, comment.Initials = f"{NAME} Author", "TA"
    comment.TextRange.String = f"{NAME} comment"
    save(document, folder, "odp", "pptx")


def load_picture(picture):
    provider = context.ServiceManager.createInstanceWithContext("com.sun.star.graphic.GraphicProvider", context)
    return provider.queryGraphic(values(URL=picture.as_uri()))


folder, picture = (Path(argument).resolve() for argument in sys.argv[1:])
port = 20_002
with tempfile.TemporaryDirectory() as profile:
    office = subprocess.Popen(
        [
            "soffice", "--headless", "--norestore", "--nologo", f"-env:UserInstallation=file://{profile}",
            f"--accept=socket,host=127.0.0.1,port={port};urp",
        ]
    )
    context = connect(port)
    name_the_author(context)
    desktop = context.ServiceManager.createInstanceWithContext("com.sun.star.frame.Desktop", context)
    write_text(desktop, picture, folder)
    write_table(desktop, folder)
    write_slides(desktop, picture, folder)
    desktop.terminate()
    office.wait()
