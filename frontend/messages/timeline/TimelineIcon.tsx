/*
 * Gives the timeline's rows one set of icons, chosen by name, with equal size and fixed colours.
 */
import {
  Brain,
  Check,
  CircleStop,
  Clock,
  LoaderCircle,
  TriangleAlert,
  UsersRound,
  Wrench,
} from "lucide-react";

/**
 * The elements are created once and shared by all rows. Their keys form the type of the name
 * property, so an unknown name does not compile.
 */
const ICONS = {
  busy: <LoaderCircle size={14} className="animate-spin text-accent" />,
  thinking: <Brain size={14} className="text-muted" />,
  failed: <TriangleAlert size={14} className="text-warning" />,
  experts: <UsersRound size={14} className="text-success" />,
  tools: <Wrench size={14} className="text-muted" />,
  done: <Check size={14} className="text-success" />,
  stopped: <CircleStop size={14} className="text-muted" />,
  waiting: <Clock size={14} className="text-muted" />,
};

export function TimelineIcon({ name }: { name: keyof typeof ICONS }) {
  return <span className="shrink-0">{ICONS[name]}</span>;
}
