"""Writes a Word document that only the password "secret" opens."""
import subprocess
import sys
import tempfile
import time

import uno
from com.sun.star.beans import NamedValue, PropertyValue
from com.sun.star.connection import NoConnectException

ADDRESS = "socket,host=127.0.0.1,port=20021;urp"


def named(kind, name, value):
    pair = kind()
    pair.Name, pair.Value = name, value
    return pair


with tempfile.TemporaryDirectory() as profile:
    office = subprocess.Popen(
        ["soffice", f"-env:UserInstallation=file://{profile}", "--headless", f"--accept={ADDRESS};"]
    )
    context = uno.getComponentContext()
    resolver = context.ServiceManager.createInstanceWithContext("com.sun.star.bridge.UnoUrlResolver", context)
    while True:
        try:
            remote = resolver.resolve(f"uno:{ADDRESS};StarOffice.ComponentContext")
            break
        except NoConnectException:
            time.sleep(0.2)
    desktop = remote.ServiceManager.createInstanceWithContext("com.sun.star.frame.Desktop", remote)
    hidden = named(PropertyValue, "Hidden", True)
    document = desktop.loadComponentFromURL("private:factory/swriter", "_blank", 0, (hidden,))
    document.Text.String = "底价表"
    lock = (named(NamedValue, "CryptoType", "Standard"), named(NamedValue, "OOXPassword", "secret"))
    document.storeToURL(
        f"file://{sys.argv[1]}",
        (
            named(PropertyValue, "FilterName", "MS Word 2007 XML"),
            named(PropertyValue, "EncryptionData", uno.Any("[]com.sun.star.beans.NamedValue", lock)),
        ),
    )
    document.close(True)
    desktop.terminate()
    office.wait(30)
