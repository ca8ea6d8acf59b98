import { type ComponentType, useEffect, useState } from "react";

/** A part of the window whose code may still have to be loaded. */
export type Part = ComponentType & { preload?: () => Promise<void> };

/** Why a part is not there. `Contained` shows it, and offers another try. */
export class MissingCode extends Error {
  readonly loadAgain: () => Promise<void>;

  constructor(loadAgain: () => Promise<void>, cause: unknown) {
    super("This screen did not load.", { cause });
    this.loadAgain = loadAgain;
  }
}

/** Loads a screen when it is first opened: `lazy(() => import("./people-screen.tsx"))`. */
export function lazy(load: () => Promise<{ default: ComponentType }>): Part {
  let Loaded: ComponentType | undefined;
  const preload = async () => {
    Loaded ??= (await load()).default;
  };
  const Lazy = () => {
    const [, setLoaded] = useState(Loaded !== undefined);
    const [failure, setFailure] = useState<MissingCode>();
    useEffect(() => {
      if (Loaded) return;
      preload().then(
        () => setLoaded(true),
        (cause) => setFailure(new MissingCode(preload, cause)),
      );
    }, []);
    if (failure) throw failure;
    return Loaded && <Loaded />;
  };
  return Object.assign(Lazy, { preload });
}

/** For a part that shows nothing by itself: its code must not hold up the window's first frame. */
export const lazyAfterFrame: typeof lazy = (load) => lazy(() => frameIsDrawn().then(load));

const frameIsDrawn = () =>
  new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
