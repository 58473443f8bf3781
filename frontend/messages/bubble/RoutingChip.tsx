import { AtSign, WandSparkles } from "lucide-react";

/** Names the agent, or else the skill, that the user has addressed in a message. */
export function RoutingChip({ agentName, skillName }: { agentName?: string; skillName?: string }) {
  if (agentName) {
    return (
      <span className="inline-flex items-center gap-1 rounded-badge bg-accent/12 px-1.5 text-accent text-note">
        <AtSign size={12} />
        {agentName}
      </span>
    );
  }
  return (
    skillName && (
      <span className="inline-flex items-center gap-1 rounded-badge bg-clay-soft px-1.5 text-clay text-note">
        <WandSparkles size={12} />/{skillName}
      </span>
    )
  );
}
