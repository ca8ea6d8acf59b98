import { pathToFileURL } from "node:url";

/**
 * Whether an address is the app's own main page, whatever its query. `rendererFile` is that page's
 * absolute path; a development build loads the page of the same name from a server instead.
 */
export function trustedRendererUrl(
  url: string,
  devServerUrl: string | undefined,
  rendererFile: string,
): boolean {
  const windows = /^(?:[A-Za-z]:|\\\\)/.test(rendererFile);
  const file = pathToFileURL(rendererFile, { windows });
  const pageName = file.pathname.slice(file.pathname.lastIndexOf("/"));
  const page = devServerUrl ? URL.parse(pageName, devServerUrl) : file;
  const asked = URL.parse(url);
  return (
    page !== null &&
    asked?.protocol === page.protocol &&
    asked.host === page.host &&
    decoded(asked.pathname) === decoded(page.pathname)
  );
}

function decoded(pathname: string): string | undefined {
  try {
    return decodeURIComponent(pathname);
  } catch {
    return undefined;
  }
}
