/** Linear as this computer is connected to it, on Local. */
export interface LocalLinearView {
  connected: boolean;
  account: string | null;
  needsReconnect: boolean;
  lastSuccessAt: string | null;
  lastError: string | null;
}
