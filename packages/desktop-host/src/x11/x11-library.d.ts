declare module "x11" {
  import type { EventEmitter } from "node:events";

  type Reply<Value> = (error: Error | null | undefined, value: Value) => unknown;
  type Done = (error: Error | null | undefined) => unknown;

  export interface XEvent {
    name: string;
    wid: number;
    /** `ConfigureNotify`: the window that changed. */
    wid1?: number;
    parent?: number;
    atom?: number;
    detail?: number;
    mode?: number;
    width?: number;
    height?: number;
    overrideRedirect?: boolean | number;
    /** `ClientMessage`: what a program says with it. */
    data?: number[];
  }

  export interface WindowAttributes {
    eventMask?: number;
    overrideRedirect?: boolean;
    backgroundPixel?: number;
  }

  export interface WindowPlace {
    x?: number;
    y?: number;
    width?: number;
    height?: number;
  }

  export interface Geometry {
    xPos: number;
    yPos: number;
    width: number;
    height: number;
  }

  export interface XClient extends EventEmitter {
    stream: EventEmitter;
    /** The numbers of names that it knows; at first the same object for every server. */
    atoms: Record<string, number>;
    /** Called when the server has done every request before this one. */
    sync(done: Done): void;
    AllocID(): number;
    CreateWindow(
      wid: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      borderWidth: number,
      depth: number,
      kind: number,
      visual: number,
      attributes: WindowAttributes,
    ): void;
    ReparentWindow(wid: number, parent: number, x: number, y: number): void;
    InternAtom(onlyIfExists: boolean, name: string, reply: Reply<number>): void;
    ChangeWindowAttributes(wid: number, attributes: WindowAttributes, done?: Done): void;
    ConfigureWindow(wid: number, place: WindowPlace, done?: Done): void;
    MapWindow(wid: number, done?: Done): void;
    UnmapWindow(wid: number, done?: Done): void;
    GetGeometry(wid: number, reply: Reply<Geometry>): void;
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      reply: Reply<{ destX: number; destY: number }>,
    ): void;
    QueryPointer(
      wid: number,
      reply: Reply<{ rootX: number; rootY: number; keyMask: number }>,
    ): void;
    SetSelectionOwner(wid: number, selection: number): void;
    GetSelectionOwner(selection: number, reply: Reply<number>): void;
    GetProperty(
      remove: number,
      wid: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      reply: Reply<{ type: number; format: number; data: Buffer }>,
    ): void;
    ChangeProperty(
      mode: number,
      wid: number,
      name: number,
      type: number,
      format: 8 | 16 | 32,
      data: Buffer | number[],
      done?: Done,
    ): void;
    SendEvent(
      to: number,
      propagate: number,
      eventMask: number,
      event: Record<string, unknown>,
      done?: Done,
    ): void;
    SendClientMessage(
      to: number,
      wid: number,
      type: number,
      format: 8 | 16 | 32,
      data: number[],
    ): void;
    require(
      extension: "screen-saver",
      reply: Reply<{ QueryInfo(wid: number, reply: Reply<{ idle: number }>): void }>,
    ): void;
    terminate(): void;
  }

  export interface XDisplay {
    client: XClient;
    screen: { root: number; pixel_width: number; pixel_height: number }[];
  }

  export const eventMask: Record<
    | "StructureNotify"
    | "SubstructureNotify"
    | "SubstructureRedirect"
    | "PropertyChange"
    | "FocusChange",
    number
  >;

  export function createClient(
    options: { display?: string; shm?: boolean },
    ready: (error: Error | null | undefined, display?: XDisplay) => void,
  ): XClient;
}
