// The host evaluates its calls in here; this file only passes the browser's events on. The
// function `tellHost` is the host's.
const events = {
  "window-bounds": chrome.windows.onBoundsChanged,
  "window-focus": chrome.windows.onFocusChanged,
  displays: chrome.system.display.onDisplayChanged,
  "notification-click": chrome.notifications.onClicked,
};
for (const [name, event] of Object.entries(events)) {
  event.addListener((detail) => globalThis.tellHost?.(JSON.stringify([name, detail])));
}
// The browser's list of downloads has no place in our windows.
chrome.downloads.setUiOptions({ enabled: false });
globalThis.isReady = true;
globalThis.tellHost?.(JSON.stringify(["ready"]));
