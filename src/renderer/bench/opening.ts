import { longAgainstShort, openPage } from "../kit/test-measured-page.ts";

export const name = "opening the page of a conversation of 100,000 events";
export const goal = 3;

export const ratio = () => longAgainstShort({ work: openPage });
