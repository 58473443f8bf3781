import { Bot } from "lucide-react";
import { useState } from "react";
import { classNames } from "../../shell/classNames.ts";
import { isImageAvatar, resolveAgentAvatar } from "./agentAvatars.ts";

const ASSISTANT_NICKNAME = "小塔";

const SIZES = {
  xs: { sizeClass: "size-5 rounded-md", textSizeClass: "text-[12px]", icon: 14 },
  sm: { sizeClass: "size-10 rounded-xl", textSizeClass: "text-[16px]", icon: 16 },
  md: { sizeClass: "size-14 rounded-2xl", textSizeClass: "text-[20px]", icon: 16 },
};

interface AgentAvatarProps {
  name?: string;
  /** A picture's address or path, an emoji, or nothing. */
  avatar?: string;
  size?: keyof typeof SIZES;
  className?: string;
}

export function AgentAvatar({ name, avatar = "", size = "md", className }: AgentAvatarProps) {
  const { sizeClass, textSizeClass, icon } = SIZES[size];
  const [broken, setBroken] = useState<string>();
  const value = name === ASSISTANT_NICKNAME ? "/icon.svg" : avatar.trim();
  const isPicture = isImageAvatar(value);
  const box = classNames("grid shrink-0 place-items-center overflow-hidden", sizeClass, textSizeClass);
  if (isPicture && value !== broken) {
    return (
      <img
        src={resolveAgentAvatar(value)}
        alt={name || "Agent"}
        draggable={false}
        className={classNames(box, "bg-card object-cover object-top", className)}
        onError={() => setBroken(value)}
      />
    );
  }
  return (
    <span aria-hidden className={classNames(box, "bg-accent-soft text-accent leading-none", className)}>
      {value && !isPicture ? value : <Bot size={icon} />}
    </span>
  );
}
