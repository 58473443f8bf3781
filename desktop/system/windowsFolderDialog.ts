/**
 * Code for PowerShell that defines `[FolderDialog]::Choose`, the modern dialog for choosing folders. .NET itself only
 * offers the tree from Windows 2000.
 *
 * The interfaces must list their methods in the order that Windows defines. Those declared without parameters are
 * placeholders and never called.
 */
export const windowsFolderDialog = `
Add-Type -TypeDefinition '
using System;
using System.Runtime.InteropServices;
public static class FolderDialog {
  const uint PICK_FOLDERS = 0x20, FILE_SYSTEM_ONLY = 0x40, MULTIPLE = 0x200, FILE_SYSTEM_PATH = 0x80058000;
  [ComImport, Guid("DC1C5A9C-E88A-4DDE-A5A1-60F82A20AEF7")] class Dialog {}
  [ComImport, Guid("D57C7288-D4AD-4768-BE02-9D969532D960"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IFileOpenDialog {
    [PreserveSig] int Show(IntPtr owner);
    void SetFileTypes(); void SetFileTypeIndex(); void GetFileTypeIndex(); void Advise(); void Unadvise();
    void SetOptions(uint options);
    void GetOptions(); void SetDefaultFolder();
    void SetFolder(IShellItem folder);
    void GetFolder(); void GetCurrentSelection(); void SetFileName(); void GetFileName();
    void SetTitle([MarshalAs(UnmanagedType.LPWStr)] string title);
    void SetOkButtonLabel(); void SetFileNameLabel(); void GetResult(); void AddPlace(); void SetDefaultExtension();
    void Close(); void SetClientGuid(); void ClearClientData(); void SetFilter();
    void GetResults(out IShellItemArray items);
  }
  [ComImport, Guid("B63EA76D-1F85-456F-A19C-48159EFA858B"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IShellItemArray {
    void BindToHandler(); void GetPropertyStore(); void GetPropertyDescriptionList(); void GetAttributes();
    void GetCount(out uint count);
    void GetItemAt(uint place, out IShellItem item);
  }
  [ComImport, Guid("43826D1E-E718-42EE-BC55-A1E261C37BFE"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IShellItem {
    void BindToHandler(); void GetParent();
    void GetDisplayName(uint form, [MarshalAs(UnmanagedType.LPWStr)] out string name);
  }
  [DllImport("shell32.dll", CharSet = CharSet.Unicode, PreserveSig = false)]
  static extern void SHCreateItemFromParsingName(
    string path, IntPtr context, [MarshalAs(UnmanagedType.LPStruct)] Guid type, out IShellItem item);
  public static string[] Choose(IntPtr owner, string title, string folder, bool multiple) {
    IFileOpenDialog dialog = (IFileOpenDialog)new Dialog();
    dialog.SetOptions(PICK_FOLDERS | FILE_SYSTEM_ONLY | (multiple ? MULTIPLE : 0));
    if (!String.IsNullOrEmpty(title)) dialog.SetTitle(title);
    if (!String.IsNullOrEmpty(folder)) {
      IShellItem start;
      SHCreateItemFromParsingName(folder, IntPtr.Zero, typeof(IShellItem).GUID, out start);
      dialog.SetFolder(start);
    }
    if (dialog.Show(owner) != 0) return new string[0];
    IShellItemArray items;
    dialog.GetResults(out items);
    uint count;
    items.GetCount(out count);
    string[] paths = new string[count];
    for (uint place = 0; place < count; place++) {
      IShellItem item;
      items.GetItemAt(place, out item);
      item.GetDisplayName(FILE_SYSTEM_PATH, out paths[place]);
    }
    return paths;
  }
}'`;
