import "../no-eval.ts";
import "@quillmere/ui/fonts.css";
import "@quillmere/ui/tokens.css";
import "@quillmere/ui/base.css";
import { createRoot } from "react-dom/client";
import type { PreferencesBridge } from "../../shared/bridge.ts";
import { Preferences } from "./preferences.tsx";

/** Made by the bridge script, before this page's own scripts. */
declare const quillmerePrefs: PreferencesBridge;

const root = document.getElementById("root");
if (root) createRoot(root).render(<Preferences bridge={quillmerePrefs} />);
