import { useEffect, useEffectEvent, useState } from "react";
import { type PresenterOptions, TaskPresenter } from "./TaskPresenter.ts";

/**
 * The presenter of a screen, which runs the requests that it hears and has the avatar report on them. It lives as long
 * as the avatar, and calls the callbacks of the latest rendering.
 */
export function usePresenter(options: PresenterOptions): TaskPresenter | undefined {
  const [presenter, setPresenter] = useState<TaskPresenter>();
  const { avatar, broadcast } = options;
  const onUtterance = useEffectEvent((text: string) => options.onUtterance?.(text) ?? false);
  const findTask = useEffectEvent(async (request: string) => options.findTask?.(request));
  const onNextSteps = useEffectEvent<NonNullable<NonNullable<typeof broadcast>["onNextSteps"]>>((steps) =>
    broadcast?.onNextSteps?.(steps),
  );
  const create = useEffectEvent(
    () =>
      new TaskPresenter({
        ...options,
        onUtterance: (text) => onUtterance(text),
        findTask: (request) => findTask(request),
        broadcast: {
          ...broadcast,
          ...(broadcast?.onNextSteps && { onNextSteps: (steps) => onNextSteps(steps) }),
        },
      }),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: another figure needs another presenter.
  useEffect(() => {
    const created = create();
    setPresenter(created);
    return () => created.dispose();
  }, [avatar]);
  return presenter;
}
