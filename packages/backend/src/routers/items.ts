import {
  assignItem,
  commentOnItem,
  createItem,
  linkSession,
  prioritizeItem,
  removeItem,
  setItemProject,
  setItemTeam,
  updateItem,
} from "../issues/item-writes.ts";
import { saveInTracker, tellTracker } from "../issues/tracker-issues.ts";
import type { Router } from "./router.ts";

export const itemsRouter: Router = {
  before: {
    "items.assign": tellTracker,
    "items.prioritize": tellTracker,
    "items.update": tellTracker,
  },
  after: {
    "items.create": (context, _, { entityId }) => saveInTracker(context, entityId),
  },
  writer: {
    "items.assign": assignItem,
    "items.comment": commentOnItem,
    "items.create": createItem,
    "items.linkSession": linkSession,
    "items.prioritize": prioritizeItem,
    "items.remove": removeItem,
    "items.setProject": setItemProject,
    "items.setTeam": setItemTeam,
    "items.update": updateItem,
  },
};
