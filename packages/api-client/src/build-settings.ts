/** What the maker of a build sets. */
export interface BuildSettings {
  /** Where the anonymous counts go. */
  usageUrl: string;
  /** One computer, or one account, gives one anonymous id under its key, and no other program's. */
  machineKey: string;
  personKey: string;
  /** The maker's own organisation on GitHub, and the domains of its mail. */
  organisation: string;
  mailDomains: string[];
  /** Where npm's packages are for whoever has not told npm another place: npm's own default. */
  packageRegistry: string;
}

/** The bundler puts them here; in a working copy the name does not exist. */
declare const QUILLMERE_BUILD_SETTINGS: Partial<BuildSettings> | undefined;

export const BUILD_SETTINGS: BuildSettings = {
  usageUrl: "https://api.quillmere.example",
  machineKey: "vellumkit-beacontok/sprocke-xz/q4",
  personKey: "vellumkit-beacontok/ratche-xz/q4",
  organisation: "quillmere",
  mailDomains: ["quillmere.example", "mail.quillmere.example"],
  packageRegistry: "",
  ...(typeof QUILLMERE_BUILD_SETTINGS === "undefined" ? {} : QUILLMERE_BUILD_SETTINGS),
};
