import { useEffect, useState } from "react";
import { useAuthStore } from "../../account/authStore.ts";
import { isEnabled, listAllKbs } from "../../cloud-knowledge/client/listAllKbs.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { questionScreenTexts } from "../../shell/i18n/texts/questionScreen.ts";

/** Warns if no knowledge base is switched on: the avatar may then tell visitors things that nobody has promised. */
export function MissingKnowledge() {
  const { noKnowledge } = useTexts(questionScreenTexts);
  const user = useAuthStore((state) => state.user);
  const [isMissing, setMissing] = useState(false);
  useEffect(() => {
    if (!user) return setMissing(true);
    let isCurrent = true;
    listAllKbs().then(
      (bases) => isCurrent && setMissing(!bases.some(isEnabled)),
      // If the service cannot be reached, nobody knows whether there are knowledge bases, so there is no warning.
      () => isCurrent && setMissing(false),
    );
    return () => {
      isCurrent = false;
    };
  }, [user]);
  return isMissing && <p className="text-list text-warning">{noKnowledge}</p>;
}
