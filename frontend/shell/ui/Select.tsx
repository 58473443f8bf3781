/*
 * Draws a button with the chosen option's label, which opens a Radix dropdown menu holding a radio
 * group. The parent owns the choice: `value` comes in, a pick goes out through `onChange`, and the
 * label changes only once the parent passes the new value. Flat and grouped options are first
 * brought into one shape, so a single loop draws both. Two shared helpers deal with focus and with
 * presses on the button while the menu fades out.
 */
import { Check, ChevronDown } from "lucide-react";
import { DropdownMenu as Primitive } from "radix-ui";
import { Fragment } from "react";
import { classNames } from "../classNames.ts";
import { menuEntry, menuLabel, menuSeparator, menuSurface } from "./menuLooks.ts";
import { leavesFocusOnceTaken } from "./useFocusReturn.ts";
import { useReopening } from "./useReopening.ts";

export interface SelectOption {
  value: string;
  label: string;
}

export interface SelectOptionGroup {
  label: string;
  options: SelectOption[];
}

interface SelectProps {
  /** The button's id, to which a label's `htmlFor` can refer. */
  id?: string;
  value: string;
  onChange: (value: string) => void;
  options: SelectOption[] | SelectOptionGroup[];
  placeholder?: string;
  /** "inline" is as wide as its label, for use within a line of text or tools. */
  variant?: "default" | "inline";
  className?: string;
  /** Attaches the menu to the page's body, for a select in a container that would cut the menu off. */
  portal?: boolean;
  disabled?: boolean;
}

export function Select({
  id,
  value,
  onChange,
  options,
  placeholder,
  variant = "default",
  className,
  portal = false,
  disabled,
}: SelectProps) {
  // The ref has to sit on the trigger and the handler on the content: the handler compares the
  // pressed element with the trigger, and without the ref it would hold nothing back.
  const [triggerRef, onInteractOutside] = useReopening();
  const inline = variant === "inline";
  // A flat list becomes one group with an empty label, which draws neither a heading nor a
  // separator. With real groups the label is also the React key, so no two groups may share one.
  const groups = isGrouped(options) ? options : [{ label: "", options }];
  // Undefined if no option has this value. The button then shows the placeholder in the muted
  // colour, or "..." if there is none.
  const chosen = groups.flatMap((group) => group.options).find((option) => option.value === value);
  // The same element is used at the end, either inside a portal or right beside the trigger, so
  // both cases share their entries and handlers.
  const menu = (
    <Primitive.Content
      align={inline ? "end" : "start"}
      sideOffset={4}
      avoidCollisions={portal}
      collisionPadding={8}
      onInteractOutside={onInteractOutside}
      {...leavesFocusOnceTaken}
      className={classNames(
        menuSurface,
        "anchored-layer overlay-scroll max-h-60",
        !inline && "w-(--radix-dropdown-menu-trigger-width)",
        portal && "z-(--tavo-layer-page-menu)",
      )}
    >
      <Primitive.RadioGroup value={value} onValueChange={onChange}>
        {groups.map((group, index) => (
          <Fragment key={group.label}>
            {index > 0 && <Primitive.Separator className={menuSeparator} />}
            {group.label && <Primitive.Label className={menuLabel}>{group.label}</Primitive.Label>}
            {group.options.map((option) => (
              <Primitive.RadioItem
                key={option.value}
                value={option.value}
                className={classNames(menuEntry, "data-[state=checked]:text-accent")}
              >
                {!inline && (
                  <span className="w-3.5 shrink-0">
                    <Primitive.ItemIndicator>
                      <Check size={14} />
                    </Primitive.ItemIndicator>
                  </span>
                )}
                {option.label}
              </Primitive.RadioItem>
            ))}
          </Fragment>
        ))}
      </Primitive.RadioGroup>
    </Primitive.Content>
  );
  return (
    <Primitive.Root modal={false}>
      <Primitive.Trigger
        ref={triggerRef}
        {...(id && { id })}
        disabled={disabled}
        title={inline ? undefined : chosen?.label}
        className={classNames(
          "group flex items-center gap-1 text-list transition-colors duration-120 disabled:opacity-(--tavo-disabled-opacity)",
          inline
            ? "rounded-badge px-1.5 py-0.5 hover:bg-hover"
            : "h-9 w-full rounded-card border border-border-strong bg-card px-3 text-left",
          className,
        )}
      >
        <span className={classNames("min-w-0 flex-1 truncate", !chosen && "text-muted")}>
          {chosen?.label ?? placeholder ?? "..."}
        </span>
        <ChevronDown
          size={14}
          className="shrink-0 text-muted transition-transform duration-120 group-data-[state=open]:rotate-180"
        />
      </Primitive.Trigger>
      {portal ? <Primitive.Portal>{menu}</Primitive.Portal> : menu}
    </Primitive.Root>
  );
}

/**
 * Judges by the first entry alone, so a list must not mix both kinds. An empty list counts as flat
 * and gives a menu without entries.
 */
function isGrouped(options: SelectOption[] | SelectOptionGroup[]): options is SelectOptionGroup[] {
  return options[0] !== undefined && "options" in options[0];
}
