import type { ReactNode } from "react";
import { Tag } from "../controls/pill.tsx";
import { HeadedPage } from "./headed-page.tsx";
import styles from "./reading-page.module.css";

/** The reading column under a page's header. The page scrolls, not the column. */
export const PageColumn = ({ children }: { children: ReactNode }) => (
  <div className={styles.column}>{children}</div>
);

/** A page to read, whose header stays. */
export const ReadingPage = ({ header, children }: { header: ReactNode; children: ReactNode }) => (
  <HeadedPage header={header}>
    <PageColumn>{children}</PageColumn>
  </HeadedPage>
);

/** Beside the title of a page that is a preview, before its count. */
export const PreviewDetail = ({ children }: { children?: ReactNode }) => (
  <span className={styles.preview}>
    <Tag title="This part of Quillmere is new and may still change.">Preview</Tag>
    {children}
  </span>
);
