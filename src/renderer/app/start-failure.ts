import styles from "./start-failure.module.css";

// A window that cannot start says why, in place of staying empty. Nothing else may be working yet.
addEventListener("error", ({ error, message }) => showFailure(error ?? message));
addEventListener("unhandledrejection", ({ reason }) => showFailure(reason));

function showFailure(reason: unknown): void {
  const root = document.getElementById("root");
  if (!root || root.hasChildNodes()) return;
  const sentence = document.createElement("p");
  sentence.textContent = "This window could not start.";
  const detail = document.createElement("p");
  detail.textContent = reason instanceof Error ? reason.message : String(reason);
  const again = document.createElement("button");
  again.textContent = "Try again";
  again.onclick = () => location.reload();
  root.className = styles.failure ?? "";
  root.append(sentence, detail, again);
}
