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
import type { Router } from "./router.ts";

export const itemsRouter: Router = {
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
