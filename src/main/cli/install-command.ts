import { RELEASE } from "@quillmere/api-client/release.ts";

/** What a person types to install the newest command-line tool. Release builds set it. */
export const INSTALL_COMMAND =
  RELEASE?.installCommand ?? "curl -fsSL https://api.quillmere.example/install.sh | sh";
