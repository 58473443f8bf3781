import { UserRound } from "lucide-react";
import { classNames } from "../../shell/classNames.ts";

/** `picture` is a data URL, or empty for the default figure; `className` gives the size. */
export function UserAvatar({ picture, className }: { picture: string; className: string }) {
  const circle = classNames("shrink-0 rounded-full", className);
  return picture ? (
    <img src={picture} alt="" className={classNames(circle, "object-cover")} />
  ) : (
    <DefaultUserAvatar className={circle} />
  );
}

function DefaultUserAvatar({ className }: { className: string }) {
  return (
    <span className={classNames("grid place-items-center bg-border text-secondary", className)}>
      <UserRound className="size-1/2" />
    </span>
  );
}
