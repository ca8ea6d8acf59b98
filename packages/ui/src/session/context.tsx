import { createContext, useContext } from "react";

/** The folder that the session on screen ran in; null when it never said, and paths read as reported. */
export const SessionRootContext = createContext<string | null>(null);

export const useSessionRoot = () => useContext(SessionRootContext);
