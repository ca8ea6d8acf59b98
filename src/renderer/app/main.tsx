import "./start-failure.ts";
import "../no-eval.ts";
import "@quillmere/ui/fonts.css";
import "@quillmere/ui/tokens.css";
import "@quillmere/ui/base.css";
import type { Bridge } from "../../shared/bridge.ts";
import { boot } from "./boot.tsx";

/** Made by the bridge script, before this page's own scripts. */
declare const quillmere: Bridge;

await boot(quillmere);
