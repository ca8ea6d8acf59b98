/** Accounts are by invitation: the page of the public site where one asks for it. */
export const EARLY_ACCESS_URL = "https://quillmere.example/early-access";
