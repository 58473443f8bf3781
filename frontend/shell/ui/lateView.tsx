import { type ComponentType, useEffect, useState } from "react";

const loaders: (() => Promise<void>)[] = [];

/**
 * A view that the first screen does not need. Its code is loaded after the first screen's, while the splash screen is
 * still shown. So, unlike with React's `lazy`, the user never sees a placeholder.
 */
export function lateView<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  let Loaded: ComponentType<Props> | undefined;
  const ensureLoaded = async () => {
    Loaded ??= await load();
  };
  loaders.push(ensureLoaded);
  // biome-ignore lint/correctness/noComponentHookFactories: called once for each view, as its module loads
  return function LateView(props: Props) {
    const [{ View, failure }, setOutcome] = useState<{ View?: typeof Loaded; failure?: unknown }>({
      View: Loaded,
    });
    useEffect(() => {
      if (View) return;
      ensureLoaded().then(
        () => setOutcome({ View: Loaded }),
        (error) => setOutcome({ failure: error }),
      );
    }, [View]);
    if (failure) throw failure;
    return View && <View {...props} />;
  };
}

export async function loadLateViews(): Promise<undefined> {
  await Promise.all(loaders.map((load) => load()));
}
