/** For whoever starts the app in a terminal: what the person is not asked about. */
export function log(line: string): void {
  console.error(`[desktop] ${line}`);
}
