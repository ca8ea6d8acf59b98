/**
 * What the scripts of macOS use of its objects. A method without arguments is called by reading it:
 * `app.run` runs the app.
 */
export interface ObjectiveC {
  import(framework: string): void;
  registerSubclass(description: {
    name: string;
    superclass: string;
    methods: Record<string, { types: [string, string[]]; implementation(sent: Sent): void }>;
  }): void;
}

/** What the system gives to our methods: a menu item, or a note with what was read. */
interface Sent {
  tag: number;
  userInfo: { objectForKey(key: string): Data };
}

type Data = object;
type Size = object;

interface Text {
  /** As a string of the script. */
  js: string;
  dataUsingEncoding(encoding: number): Data;
}

interface FileHandle {
  readInBackgroundAndNotify: undefined;
  writeData(data: Data): void;
}

interface Image {
  setSize(size: Size): void;
  setTemplate(isTemplate: boolean): void;
  addRepresentation(pixels: Pixels): void;
}

interface Pixels {
  pixelsWide: number;
  setSize(size: Size): void;
}

interface Item {
  setTarget(target: object): void;
  setTag(tag: number): void;
  setEnabled(isEnabled: boolean): void;
  setState(state: number): void;
  setSubmenu(menu: MacMenu): void;
}

export interface MacMenu {
  setAutoenablesItems(on: boolean): void;
  addItem(item: Item): void;
}

interface OpenPanel {
  setCanChooseFiles(on: boolean): void;
  setCanChooseDirectories(on: boolean): void;
  setAllowsMultipleSelection(on: boolean): void;
  setMessage(text: string): void;
  setPrompt(buttonLabel: string): void;
  setLevel(level: number): void;
  /** Waits for the person. */
  runModal: number;
  URLs: { js: { path: Text }[] };
}

interface RunningApp {
  processIdentifier: number;
  activationPolicy: number;
  hide: boolean;
  unhide: boolean;
  activateWithOptions(options: number): boolean;
}

export interface AppKit {
  exit(status: number): void;
  NSMakeSize(width: number, height: number): Size;
  NSFileHandleNotificationDataItem: string;
  NSFileHandleReadCompletionNotification: string;
  HelperListener: { alloc: { init: object } };
  NSApplication: {
    sharedApplication: {
      setActivationPolicy(policy: number): boolean;
      activateIgnoringOtherApps(on: boolean): void;
      run: undefined;
    };
  };
  NSBitmapImageRep: { imageRepWithData(data: Data): Pixels };
  NSData: { alloc: { initWithBase64EncodedStringOptions(text: string, options: number): Data } };
  NSFileHandle: {
    fileHandleWithStandardInput: FileHandle;
    fileHandleWithStandardOutput: FileHandle;
  };
  NSImage: { alloc: { init: Image } };
  NSMenu: { alloc: { init: MacMenu } };
  NSMenuItem: {
    separatorItem: Item;
    alloc: { initWithTitleActionKeyEquivalent(title: string, action: string, key: string): Item };
  };
  NSNotificationCenter: {
    defaultCenter: {
      addObserverSelectorNameObject(
        observer: object,
        selector: string,
        name: string,
        sender: object,
      ): void;
    };
  };
  NSOpenPanel: { openPanel: OpenPanel };
  NSStatusBar: {
    systemStatusBar: {
      statusItemWithLength(length: number): {
        button: {
          setImage(image: Image): void;
          setImagePosition(position: number): void;
          setTitle(title: string): void;
          setToolTip(text: string): void;
        };
        setMenu(menu: MacMenu): void;
      };
    };
  };
  NSString: {
    alloc: {
      initWithUTF8String(text: string): Text;
      initWithDataEncoding(data: Data, encoding: number): Text;
    };
  };
  NSWorkspace: { sharedWorkspace: { runningApplications: { js: RunningApp[] } } };
}
