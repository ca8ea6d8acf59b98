import styles from "./connect-banner.module.css";

/** What came of a connection that was made in the browser. */
export interface ConnectBanner {
  tone: "ok" | "error";
  text: string;
}

export const ConnectBannerLine = ({ tone, text }: ConnectBanner) => (
  <p role={tone === "error" ? "alert" : "status"} className={styles.banner} data-tone={tone}>
    {text}
  </p>
);
