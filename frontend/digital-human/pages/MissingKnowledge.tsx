import { useEffect, useState } from "react";
import { useAuthStore } from "../../account/authStore.ts";
import { isEnabled, listAllKbs } from "../../cloud-knowledge/client/listAllKbs.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { questionScreenTexts } from "../../shell/i18n/texts/questionScreen.ts";

/** Without a knowledge base visitors may hear things that nobody has promised. */
export function MissingKnowledge() {
  const { noKnowledge } = useTexts(questionScreenTexts);
  const user = useAuthStore((state) => state.user);
  const [isMissing, setMissing] = useState(false);
  useEffect(() => {
    if (!user) return setMissing(true);
    let isCurrent = true;
    listAllKbs().then(
      (bases) => isCurrent && setMissing(!bases.some(isEnabled)),
      // A service that cannot be reached tells nothing.
      () => isCurrent && setMissing(false),
    );
    return () => {
      isCurrent = false;
    };
  }, [user]);
  return isMissing && <p className="text-list text-warning">{noKnowledge}</p>;
}
