/*
 * Shows the shared conversation screen without any panel variant, so its defaults apply.
 */
import type { MainViewProps } from "../../products/DigitalHumanProduct.ts";
import { ConversationScreen } from "../shared/ConversationScreen.tsx";

export default function VelmoMainView(presented: MainViewProps) {
  return <ConversationScreen {...presented} />;
}
