import { InputRule } from "@tiptap/core";
import tick from "../../../controls/tick.module.css";
import { DocTaskItem } from "../markdown/doc-schema.ts";

/** A task whose check box looks like the app's others. */
export const DrawnTaskItem = DocTaskItem.extend({
  addNodeView() {
    const draw = this.parent?.();
    return (props) => {
      if (!draw) throw new Error("A task has no view.");
      const view = draw(props);
      const box = view.dom instanceof Element ? view.dom.querySelector("input") : null;
      if (box) box.className = tick.tick ?? "";
      // The box's own name says nothing about the direction of the list.
      box?.parentElement?.setAttribute("dir", "auto");
      return view;
    };
  },
  addInputRules() {
    // "- " has made a list by the time that its box is typed.
    const inList = new InputRule({
      find: /^\[ ?\]\s$/,
      handler: ({ state, range, chain }) => {
        if (state.selection.$from.node(-1).type.name !== "listItem") return null;
        chain().deleteRange(range).toggleTaskList().run();
        return undefined;
      },
    });
    return [inList, ...(this.parent?.() ?? [])];
  },
});
