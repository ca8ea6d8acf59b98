/**
 * Shows the icon in the taskbar of Windows, the dot over the app's button there, and the choice of
 * folders. PowerShell compiles it, with the compiler for C# 5 that every Windows has. Whatever comes from the app is data
 * that it reads: the same lines as on a Mac.
 */
export const WINDOWS_HELPER = String.raw`
using System;
using System.Collections;
using System.Collections.Generic;
using System.Diagnostics;
using System.Drawing;
using System.Drawing.Imaging;
using System.IO;
using System.Runtime.InteropServices;
using System.Text;
using System.Threading;
using System.Web.Script.Serialization;
using System.Windows.Forms;
using Microsoft.Win32;

public static class Helper {
  static readonly JavaScriptSerializer Json = new JavaScriptSerializer { MaxJsonLength = int.MaxValue };
  static readonly Stream Output = Console.OpenStandardOutput();
  static readonly NotifyIcon Tray = new NotifyIcon();
  static Dictionary<string, object> shown;

  public static void Run() {
    SetProcessDPIAware(); // else Windows enlarges the menu and the choice of folders, which blurs them
    var window = new Form(); // never seen: it hands the lines over to the thread that draws
    var handle = window.Handle;
    // What one order fails at stops no other, and is no box on the screen.
    Application.ThreadException += (sender, failure) => Console.Error.WriteLine(failure.Exception);
    Tray.MouseUp += (sender, press) => {
      if (press.Button != MouseButtons.Left || Tray.ContextMenuStrip == null) return;
      SetForegroundWindow(handle); // else a click elsewhere would not close the menu
      Tray.ContextMenuStrip.Show(Cursor.Position);
    };
    SystemEvents.UserPreferenceChanged += (sender, change) => {
      if (shown != null) window.BeginInvoke((Action)ShowPicture);
    };
    var reader = new Thread(() => {
      for (var line = Console.In.ReadLine(); line != null; line = Console.In.ReadLine()) {
        var told = (Dictionary<string, object>)Json.DeserializeObject(line);
        window.BeginInvoke((Action)(() => Take(told)));
      }
      window.BeginInvoke((Action)Application.Exit); // the app has ended
    });
    reader.IsBackground = true;
    reader.Start();
    Application.Run();
    Tray.Dispose(); // it would else stay until the pointer crosses it
  }

  static void Take(Dictionary<string, object> told) {
    if (told.ContainsKey("tray")) ShowTray((Dictionary<string, object>)told["tray"]);
    if (told.ContainsKey("folders")) PickFolders((Dictionary<string, object>)told["folders"]);
    if (told.ContainsKey("overlay")) ShowOverlay((Dictionary<string, object>)told["overlay"]);
  }

  static void ShowTray(Dictionary<string, object> tray) {
    shown = tray;
    var tooltip = (string)tray["tooltip"];
    Tray.Text = tooltip.Length > 63 ? tooltip.Substring(0, 62) + "\u2026" : tooltip; // the most it takes
    var menu = new ContextMenuStrip();
    Fill(menu.Items, (IEnumerable)tray["items"]);
    var before = Tray.ContextMenuStrip;
    Tray.ContextMenuStrip = menu;
    if (before != null && !before.Visible) before.Dispose();
    ShowPicture();
    Tray.Visible = true;
  }

  static void Fill(ToolStripItemCollection items, IEnumerable drawn) {
    foreach (Dictionary<string, object> each in drawn) {
      if ((string)each["kind"] == "separator") {
        items.Add(new ToolStripSeparator());
        continue;
      }
      var id = (int)each["id"];
      var item = new ToolStripMenuItem(((string)each["label"]).Replace("&", "&&"));
      item.Enabled = (bool)each["enabled"];
      item.Checked = (bool)each["checked"];
      item.Click += (sender, click) => {
        if (item.HasDropDownItems) return;
        AllowSetForegroundWindow(AnyProcess); // Windows would else keep the app's window behind others
        Tell("item", id);
      };
      Fill(item.DropDownItems, (IEnumerable)each["items"]);
      items.Add(item);
    }
  }

  static void Tell(string kind, object details) {
    var line = Json.Serialize(new Dictionary<string, object> { { kind, details } }) + "\n";
    var bytes = Encoding.UTF8.GetBytes(line);
    Output.Write(bytes, 0, bytes.Length);
    Output.Flush();
  }

  // The smallest picture that fills the icon's place. A stencil takes the colour of the taskbar's symbols.
  static void ShowPicture() {
    Bitmap best = null;
    foreach (Dictionary<string, object> each in (IEnumerable)shown["images"]) {
      if (best != null && best.Width >= SystemInformation.SmallIconSize.Width) break;
      best = new Bitmap(new MemoryStream(Convert.FromBase64String((string)each["png"])));
    }
    if (best == null) return;
    if ((bool)shown["isTemplate"]) {
      var ink = IsTaskbarLight() ? Color.Black : Color.White;
      for (var y = 0; y < best.Height; y++)
        for (var x = 0; x < best.Width; x++)
          best.SetPixel(x, y, Color.FromArgb(best.GetPixel(x, y).A, ink));
    }
    var before = Tray.Icon;
    Tray.Icon = Icon.FromHandle(best.GetHicon());
    if (before != null) DestroyIcon(before.Handle);
  }

  static bool IsTaskbarLight() {
    const string Theme = @"HKEY_CURRENT_USER\Software\Microsoft\Windows\CurrentVersion\Themes\Personalize";
    return Equals(Registry.GetValue(Theme, "SystemUsesLightTheme", 0), 1);
  }

  static void PickFolders(Dictionary<string, object> asked) {
    List<string> folders = null; // as it stays where no dialog can be shown
    try {
      folders = FoldersOf(asked);
    } finally {
      Tell("folders", folders);
    }
  }

  static List<string> FoldersOf(Dictionary<string, object> asked) {
    var folders = new List<string>();
    var dialog = (IFileOpenDialog)new FileOpenDialog();
    dialog.SetOptions(OnlyFolders | OnlyFiles | ((bool)asked["several"] ? Several : 0));
    dialog.SetTitle((string)(asked.ContainsKey("title") ? asked["title"] : asked["message"]));
    if (asked.ContainsKey("button")) dialog.SetOkButtonLabel((string)asked["button"]);
    // It belongs to the app's window, else it could open behind that. One in the taskbar would hide it.
    var window = Process.GetProcessById((int)asked["browser"]).MainWindowHandle;
    if (dialog.Show(IsIconic(window) ? IntPtr.Zero : window) == 0) {
      var chosen = dialog.GetResults();
      for (var at = 0; at < chosen.GetCount(); at++)
        folders.Add(chosen.GetItemAt(at).GetDisplayName(AsPath));
    }
    return folders;
  }

  // The dot lies over the button of each window of the browser. Its pixels are blue, green, red and alpha.
  static void ShowOverlay(Dictionary<string, object> overlay) {
    var icon = IntPtr.Zero;
    if (overlay["pixels"] != null) {
      var pixels = Convert.FromBase64String((string)overlay["pixels"]);
      var size = (int)Math.Sqrt(pixels.Length / 4);
      var picture = new Bitmap(size, size, PixelFormat.Format32bppArgb);
      var all = new Rectangle(0, 0, size, size);
      var data = picture.LockBits(all, ImageLockMode.WriteOnly, PixelFormat.Format32bppArgb);
      Marshal.Copy(pixels, 0, data.Scan0, pixels.Length);
      picture.UnlockBits(data);
      icon = picture.GetHicon();
    }
    var taskbar = (ITaskbarList3)new TaskbarList();
    taskbar.HrInit();
    EnumWindows((window, nothing) => {
      uint owner;
      GetWindowThreadProcessId(window, out owner);
      if (owner == (int)overlay["browser"] && IsWindowVisible(window))
        taskbar.SetOverlayIcon(window, icon, (string)overlay["description"]);
      return true;
    }, IntPtr.Zero);
    if (icon != IntPtr.Zero) DestroyIcon(icon); // the taskbar has its own copy
  }

  delegate bool EachWindow(IntPtr window, IntPtr nothing);
  [DllImport("user32.dll")] static extern bool SetProcessDPIAware();
  [DllImport("user32.dll")] static extern bool EnumWindows(EachWindow each, IntPtr nothing);
  [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint process);
  [DllImport("user32.dll")] static extern bool IsWindowVisible(IntPtr window);
  [DllImport("user32.dll")] static extern bool IsIconic(IntPtr window);
  [DllImport("user32.dll")] static extern bool SetForegroundWindow(IntPtr window);
  [DllImport("user32.dll")] static extern bool AllowSetForegroundWindow(int process);
  const int AnyProcess = -1;
  [DllImport("user32.dll")] static extern bool DestroyIcon(IntPtr icon);

  [ComImport, Guid("56fdf344-fd6d-11d0-958a-006097c9a090")] class TaskbarList { }

  [ComImport, Guid("dc1c5a9c-e88a-4dde-a5a1-60f82a20aef7")] class FileOpenDialog { }
  const int OnlyFolders = 0x20, OnlyFiles = 0x40, Several = 0x200;
  const int AsPath = unchecked((int)0x80058000);

  // The system finds a method by its place. Those without arguments here are never called: they keep
  // the places of the others.

  [ComImport, Guid("ea1afb91-9e28-4b86-90e9-9e9f8a5eefaf"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface ITaskbarList3 {
    void HrInit();
    void AddTab(); void DeleteTab(); void ActivateTab(); void SetActiveAlt(); void MarkFullscreenWindow();
    void SetProgressValue(); void SetProgressState(); void RegisterTab(); void UnregisterTab();
    void SetTabOrder(); void SetTabActive(); void ThumbBarAddButtons(); void ThumbBarUpdateButtons();
    void ThumbBarSetImageList();
    void SetOverlayIcon(IntPtr window, IntPtr icon, [MarshalAs(UnmanagedType.LPWStr)] string description);
  }

  [ComImport, Guid("d57c7288-d4ad-4768-be02-9d969532d960"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IFileOpenDialog {
    [PreserveSig] int Show(IntPtr owner);
    void SetFileTypes(); void SetFileTypeIndex(); void GetFileTypeIndex(); void Advise(); void Unadvise();
    void SetOptions(int options);
    void GetOptions(); void SetDefaultFolder(); void SetFolder(); void GetFolder(); void GetCurrentSelection();
    void SetFileName(); void GetFileName();
    void SetTitle([MarshalAs(UnmanagedType.LPWStr)] string title);
    void SetOkButtonLabel([MarshalAs(UnmanagedType.LPWStr)] string label);
    void SetFileNameLabel(); void GetResult(); void AddPlace(); void SetDefaultExtension(); void Close();
    void SetClientGuid(); void ClearClientData(); void SetFilter();
    IShellItemArray GetResults();
  }

  [ComImport, Guid("b63ea76d-1f85-456f-a19c-48159efa858b"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IShellItemArray {
    void BindToHandler(); void GetPropertyStore(); void GetPropertyDescriptionList(); void GetAttributes();
    int GetCount();
    IShellItem GetItemAt(int at);
  }

  [ComImport, Guid("43826d1e-e718-42ee-bc55-a1e261c37bfe"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IShellItem {
    void BindToHandler(); void GetParent();
    [return: MarshalAs(UnmanagedType.LPWStr)] string GetDisplayName(int form);
  }
}
`;
