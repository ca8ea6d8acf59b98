import type { DrawnItem } from "../frame/menu.ts";
import type { HelperNews, HelperOrders, ShownTray } from "./helper-messages.ts";
import type { AppKit, MacMenu, ObjectiveC } from "./mac-objects.ts";

/**
 * Shows the icon in the menu bar, and hides and shows apps. `osascript` runs its source text: it uses
 * nothing from outside. Whatever comes from the app is data that it reads.
 */
export function macHelper(objc: ObjectiveC, $: AppKit): void {
  objc.import("Cocoa");
  objc.import("stdlib");
  const UTF8 = 4;
  const ICON_LEFT_OF_TITLE = 2;
  const NO_ICON_IN_DOCK = 1;
  const HAS_ICON_IN_DOCK = 0;
  const ALL_WINDOWS = 1;

  const input = $.NSFileHandle.fileHandleWithStandardInput;
  const output = $.NSFileHandle.fileHandleWithStandardOutput;
  const app = $.NSApplication.sharedApplication;
  app.setActivationPolicy(NO_ICON_IN_DOCK);
  const icon = $.NSStatusBar.systemStatusBar.statusItemWithLength(-1); // as wide as it needs

  function tell(news: HelperNews): void {
    const line = $.NSString.alloc.initWithUTF8String(`${JSON.stringify(news)}\n`);
    output.writeData(line.dataUsingEncoding(UTF8));
  }

  let begun = "";
  objc.registerSubclass({
    name: "HelperListener",
    superclass: "NSObject",
    methods: {
      "choose:": {
        types: ["void", ["id"]],
        implementation: (item) => tell({ item: Number(item.tag) }),
      },
      "read:": {
        types: ["void", ["id"]],
        implementation(note) {
          const data = note.userInfo.objectForKey($.NSFileHandleNotificationDataItem);
          const text = $.NSString.alloc.initWithDataEncoding(data, UTF8).js;
          if (text === "") $.exit(0); // the app has ended
          const lines = (begun + text).split("\n");
          begun = lines.pop() ?? "";
          for (const line of lines) take(JSON.parse(line));
          input.readInBackgroundAndNotify;
        },
      },
    },
  });
  const listener = $.HelperListener.alloc.init;

  function take({ tray, apps }: HelperOrders): void {
    if (tray) showTray(tray);
    if (apps) changeApps(apps.does, apps.app);
  }

  function showTray({ images, isTemplate, tooltip, title, items }: ShownTray): void {
    icon.button.setImage(imageOf(images, isTemplate));
    icon.button.setImagePosition(ICON_LEFT_OF_TITLE);
    icon.button.setTitle(title);
    icon.button.setToolTip(tooltip);
    icon.setMenu(menuOf(items));
  }

  /** One picture, with as many pixels as the screen has for it. */
  function imageOf(images: ShownTray["images"], isTemplate: boolean) {
    const image = $.NSImage.alloc.init;
    for (const { scale, png } of images) {
      const data = $.NSData.alloc.initWithBase64EncodedStringOptions(png, 0);
      const pixels = $.NSBitmapImageRep.imageRepWithData(data);
      const points = Number(pixels.pixelsWide) / scale;
      pixels.setSize($.NSMakeSize(points, points));
      image.setSize($.NSMakeSize(points, points));
      image.addRepresentation(pixels);
    }
    image.setTemplate(isTemplate);
    return image;
  }

  function menuOf(items: DrawnItem[]): MacMenu {
    const menu = $.NSMenu.alloc.init;
    menu.setAutoenablesItems(false);
    for (const { id, kind, label, enabled, checked, items: below } of items) {
      if (kind === "separator") {
        menu.addItem($.NSMenuItem.separatorItem);
        continue;
      }
      const item = $.NSMenuItem.alloc.initWithTitleActionKeyEquivalent(label, "choose:", "");
      item.setTarget(listener);
      item.setTag(id);
      item.setEnabled(enabled);
      item.setState(checked ? 1 : 0);
      if (below.length > 0) item.setSubmenu(menuOf(below));
      menu.addItem(item);
    }
    return menu;
  }

  function changeApps(does: string, ours: number): void {
    for (const each of $.NSWorkspace.sharedWorkspace.runningApplications.js) {
      const isOurs = Number(each.processIdentifier) === ours;
      if (Number(each.activationPolicy) !== HAS_ICON_IN_DOCK) continue;
      if (does === "mac-show-all") each.unhide;
      if (does === "mac-hide" && isOurs) each.hide;
      if (does === "mac-hide-others" && !isOurs) each.hide;
      if (does === "mac-front" && isOurs) each.activateWithOptions(ALL_WINDOWS);
    }
  }

  $.NSNotificationCenter.defaultCenter.addObserverSelectorNameObject(
    listener,
    "read:",
    $.NSFileHandleReadCompletionNotification,
    input,
  );
  input.readInBackgroundAndNotify;
  app.run;
}
