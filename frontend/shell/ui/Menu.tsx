import { Check } from "lucide-react";
import { DropdownMenu as Primitive } from "radix-ui";
import type { ComponentProps, ReactElement, ReactNode } from "react";
import { classNames } from "../classNames.ts";
import { menuEntry, menuLabel, menuSeparator, menuSurface } from "./menuLooks.ts";
import { leavesFocusOnceTaken } from "./useFocusReturn.ts";
import { useReopening } from "./useReopening.ts";

interface MenuProps extends Pick<ComponentProps<typeof Primitive.Content>, "side" | "align" | "className"> {
  /** The control that opens the menu. */
  trigger: ReactElement;
  children: ReactNode;
  onOpenChange?: (open: boolean) => void;
}

/**
 * For the content of every menu. A menu normally closes when something else gets the focus. The composer takes the
 * focus by itself when a chat is shown, and must not close a menu by that.
 */
export const staysWithoutFocus = { onFocusOutside: (event: Event) => event.preventDefault() };

/** A menu that opens from a button. */
export function Menu({ trigger, children, onOpenChange, side, align = "start", className }: MenuProps) {
  const [triggerRef, onInteractOutside] = useReopening();
  return (
    <Primitive.Root modal={false} onOpenChange={onOpenChange}>
      <Primitive.Trigger asChild ref={triggerRef}>
        {trigger}
      </Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          side={side}
          align={align}
          sideOffset={4}
          collisionPadding={8}
          onInteractOutside={onInteractOutside}
          {...staysWithoutFocus}
          {...leavesFocusOnceTaken}
          className={classNames(menuSurface, "anchored-layer", className)}
        >
          {children}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

interface MenuItemProps extends ComponentProps<typeof Primitive.Item> {
  icon?: ReactNode;
  danger?: boolean;
  /** Shows a check mark in place of the icon. For an entry that copies something and leaves the menu open. */
  copied?: boolean;
}

export function MenuItem({ icon, danger, copied, className, children, ...properties }: MenuItemProps) {
  return (
    <Primitive.Item className={classNames(menuEntry, danger && "text-danger", className)} {...properties}>
      {copied ? <Check size={14} className="text-success" /> : icon}
      {children}
    </Primitive.Item>
  );
}

interface MenuChoiceProps<Value extends string> {
  value: Value;
  onChange: (value: Value) => void;
  options: MenuChoiceOption<Value>[];
}

interface MenuChoiceOption<Value extends string> {
  value: Value;
  label: string;
  icon?: ReactNode;
  /** A second line below the label. */
  hint?: string;
  title?: string;
}

/** Menu entries of which exactly one is chosen, marked with a check mark. */
export function MenuChoice<Value extends string>({ value, onChange, options }: MenuChoiceProps<Value>) {
  return (
    <Primitive.RadioGroup value={value} onValueChange={(chosen) => onChange(chosen as Value)}>
      {options.map((option) => (
        <Primitive.RadioItem
          key={option.value}
          value={option.value}
          title={option.title}
          className={menuEntry}
        >
          {option.icon}
          <span className="min-w-0 flex-1">
            <span className="block truncate">{option.label}</span>
            {option.hint && <span className="block text-muted text-note">{option.hint}</span>}
          </span>
          <Primitive.ItemIndicator>
            <Check size={14} className="text-accent" />
          </Primitive.ItemIndicator>
        </Primitive.RadioItem>
      ))}
    </Primitive.RadioGroup>
  );
}

export function MenuLabel({ children }: { children: ReactNode }) {
  return <Primitive.Label className={menuLabel}>{children}</Primitive.Label>;
}

export function MenuSeparator() {
  return <Primitive.Separator className={menuSeparator} />;
}
