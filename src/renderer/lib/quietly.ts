/** For a request whose outcome shows by itself, in the state that the background process publishes. */
export function quietly(request: Promise<unknown>): void {
  request.catch(() => {});
}
