import { typesIn, Variant } from "./bus-values.ts";

/** An object that other programs on the bus can read and call. */
export interface BusObject {
  path: string;
  interface: string;
  properties: Record<string, { type: string; read(): unknown }>;
  methods: Record<string, BusMethod>;
  signals: Record<string, string>;
}

/** `run` answers one value as it is, and several as a list. */
export interface BusMethod {
  takes: string;
  gives: string;
  run(...values: never[]): unknown;
}

/** What every object on the bus answers beside its own methods. */
export function usualMethods(object: BusObject): Record<string, Record<string, BusMethod>> {
  const carried = ([name, { type, read }]: [string, BusObject["properties"][string]]) =>
    [name, new Variant(type, read())] as const;
  const all = () => Object.entries(object.properties);
  return {
    "org.freedesktop.DBus.Properties": {
      Get: {
        takes: "ss",
        gives: "v",
        run(_interface: string, wanted: string) {
          const property = all().find(([name]) => name === wanted);
          if (!property) throw new Error(`There is no property ${wanted}.`);
          return carried(property)[1];
        },
      },
      GetAll: { takes: "s", gives: "a{sv}", run: () => Object.fromEntries(all().map(carried)) },
    },
    "org.freedesktop.DBus.Introspectable": {
      Introspect: { takes: "", gives: "s", run: () => description(object) },
    },
    "org.freedesktop.DBus.Peer": { Ping: { takes: "", gives: "", run: () => {} } },
  };
}

/** Some panels read what an object can do before they call it. */
function description({ interface: name, properties, methods, signals }: BusObject): string {
  const values = (types: string, more = "") =>
    typesIn(types).map((type) => `<arg type="${type}"${more}/>`);
  const members = [
    ...Object.entries(methods).map(([member, { takes, gives }]) => {
      const args = [...values(takes, ' direction="in"'), ...values(gives, ' direction="out"')];
      return `<method name="${member}">${args.join("")}</method>`;
    }),
    ...Object.entries(signals).map(
      ([member, types]) => `<signal name="${member}">${values(types).join("")}</signal>`,
    ),
    ...Object.entries(properties).map(
      ([member, { type }]) => `<property name="${member}" type="${type}" access="read"/>`,
    ),
  ];
  return `<node><interface name="${name}">${members.join("")}</interface></node>`;
}
