import "../no-eval.ts";
import "@quillmere/ui/fonts.css";
import "@quillmere/ui/tokens.css";
import "./base.css";
import { createRoot } from "react-dom/client";
import { Window } from "./window.tsx";

const root = document.getElementById("root");
if (root) createRoot(root).render(<Window />);
