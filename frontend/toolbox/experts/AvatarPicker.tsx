/*
 * Lets the user pick one emoji from a fixed grid built of radio buttons, so the browser provides
 * grouping and left and right keys. The picker keeps no choice itself: the value comes from the
 * parent and goes back through onChange. A value outside the grid leaves all buttons unchecked.
 */
import { type KeyboardEvent, useId } from "react";

/**
 * Each row needs COLUMNS entries with single spaces between them, and no emoji twice, as it is the
 * React key.
 */
const AVATAR_OPTIONS = [
  "🤖 👾 🛸 🚀 💻 ⌨️ 🖥️ 🖱️ 📱 🖨️",
  "📡 🔬 🔭 ⚙️ 🔧 🛠️ 🔩 🧰 🛡️ 🧬",
  "💡 🎯 👑 💎 🔑 📦 🎨 📋 📚 🧪",
  "🏆 🪄 📊 🧲 🧠 🔥 ⚡ ✨ 🗡️ 🕶️",
  "🧭 💾 📷 🎥 🕹️ 🔋 🔌 💰 📝 ✏️",
  "🔗 📎 🎛️ ⏰ ⌛ 💳 📞 📻 🖊️ 🎬",
].flatMap((row) => row.split(" "));

/**
 * Must agree with grid-cols-10 below, or up and down would land in another column.
 */
const COLUMNS = 10;

/** The browser moves through radio buttons one by one with every arrow key. Here, up and down move by a whole row. */
function moveByRows(event: KeyboardEvent<HTMLInputElement>, place: number): void {
  // From place 13, down leads to 23 and up to 3. From place 3, up gives -7, where there is no
  // input, so the choice stays. Other keys have no step and are left to the browser.
  const step = { ArrowUp: -COLUMNS, ArrowDown: COLUMNS }[event.key];
  if (!step) return;
  event.preventDefault();
  const next = event.currentTarget.closest("fieldset")?.querySelectorAll("input")[place + step];
  next?.focus();
  next?.click();
}

export function AvatarPicker({
  label,
  value,
  onChange,
}: {
  label: string;
  value: string;
  onChange: (avatar: string) => void;
}) {
  const group = useId();
  return (
    <fieldset className="min-w-0">
      <legend className="mb-1 font-medium text-list text-secondary leading-7">{label}</legend>
      <div className="grid grid-cols-10">
        {AVATAR_OPTIONS.map((avatar, place) => (
          <label
            key={avatar}
            className="relative grid h-7 place-items-center rounded-badge hover:bg-hover has-checked:bg-accent-soft has-checked:ring-1 has-checked:ring-accent"
          >
            <input
              type="radio"
              name={group}
              checked={avatar === value}
              onChange={() => onChange(avatar)}
              onKeyDown={(event) => moveByRows(event, place)}
              className="absolute inset-0 appearance-none rounded-badge"
            />
            {avatar}
          </label>
        ))}
      </div>
    </fieldset>
  );
}
