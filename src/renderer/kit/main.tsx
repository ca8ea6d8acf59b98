import "../no-eval.ts";
import "@quillmere/ui/fonts.css";
import "@quillmere/ui/tokens.css";
import "@quillmere/ui/base.css";
import { UiProvider } from "@quillmere/ui/links/link.tsx";
import { createRoot } from "react-dom/client";
import { Kit } from "./kit.tsx";

const root = document.getElementById("root");
if (root) {
  createRoot(root).render(
    <UiProvider>
      <Kit only={new URLSearchParams(location.search).get("part")} />
    </UiProvider>,
  );
}
