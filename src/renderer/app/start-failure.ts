import styles from "./start-failure.module.css";

// A window that cannot start says why, in place of staying empty. Nothing else may be working yet.
addEventListener("error", ({ message }) => showFailure(message));
addEventListener("unhandledrejection", ({ reason }) => showFailure(String(reason)));

function showFailure(reason: string): void {
  const root = document.getElementById("root");
  if (!root || root.hasChildNodes()) return;
  const sentence = document.createElement("p");
  sentence.textContent = "This window could not start.";
  const detail = document.createElement("p");
  detail.textContent = reason;
  const again = document.createElement("button");
  again.textContent = "Try again";
  again.onclick = () => location.reload();
  root.className = styles.failure ?? "";
  root.append(sentence, detail, again);
}
