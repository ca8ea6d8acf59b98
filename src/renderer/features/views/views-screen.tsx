import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { SavedViewRows } from "@quillmere/ui/saved-views/saved-view-rows.tsx";
import { orderViews } from "@quillmere/ui/saved-views/saved-views.ts";
import { HeadedPage } from "@quillmere/ui/screen/headed-page.tsx";
import { useListKeys, useScrollFocused } from "@quillmere/ui/screen/list-keys.ts";
import { ScreenData } from "@quillmere/ui/screen/screen-data.tsx";
import { ScreenHeader } from "@quillmere/ui/screen/screen-header.tsx";
import { useDesktopOpenEntries } from "../../lib/open-entries.ts";
import { useApi, useNavigate, useShell } from "../../shell/shell-context.ts";

const NONE: never[] = [];
const NO_VIEWS = {
  hosted:
    "No saved views yet. Filter Issues the way you want it, then save it as a view from the view bar.",
  local: "Local has no saved views. They belong to hosted workspaces.",
};

/** Every saved view that the reader may open. */
export default function ViewsScreen() {
  const api = useApi();
  const navigate = useNavigate();
  const openEntries = useDesktopOpenEntries();
  const { backend } = useShell();
  const views = useScreenData(async () => orderViews(await api.query("views.list", {})), "views");
  const { focusedId } = useListKeys(
    (views.data ?? NONE).map(({ id }) => id),
    (id, how) => navigate({ kind: "view", id }, how),
  );
  useScrollFocused(focusedId);

  const remove = async (id: string) => {
    try {
      await api.mutate("views.delete", { id });
    } catch (failure) {
      return ipcSentence(failure, "Quillmere could not delete this view.");
    }
    void views.reload();
    return null;
  };
  return (
    <HeadedPage
      header={<ScreenHeader place="views" title="Saved views" detail={views.data?.length} />}
    >
      <ScreenData
        from={views}
        testId="views"
        what="Could not load saved views."
        empty={({ length }) =>
          length > 0
            ? undefined
            : {
                sentence: NO_VIEWS[backend],
                action: { label: "Open Issues", onClick: () => navigate({ kind: "issues" }) },
              }
        }
      >
        {(all) => (
          <SavedViewRows
            views={all}
            focusedId={focusedId}
            openEntries={openEntries}
            onDelete={remove}
          />
        )}
      </ScreenData>
    </HeadedPage>
  );
}
