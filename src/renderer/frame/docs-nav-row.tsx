import { DOCS_URL } from "@quillmere/schema/docs-site.ts";
import { UiLink } from "@quillmere/ui/links/link.tsx";
import { PlaceIcon } from "@quillmere/ui/marks/place-icon.tsx";
import { ArrowUpRight } from "lucide-react";
import styles from "./sidebar-footer.module.css";

/** Leads out of the app, to the customer docs. */
export function DocsNavRow({ className = "" }: { className?: string }) {
  return (
    <UiLink
      href={DOCS_URL}
      target="_blank"
      rel="noopener noreferrer"
      aria-label="Docs (opens in your browser)"
      className={`${styles.row} ${className}`}
      data-testid="docs-link"
    >
      <PlaceIcon kind="docs" />
      Docs
      <ArrowUpRight size={12} className={styles.leaves} />
    </UiLink>
  );
}
