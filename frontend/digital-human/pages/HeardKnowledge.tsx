import { useEffect, useState } from "react";
import { useAuthStore } from "../../account/authStore.ts";
import { getEnabledKbs } from "../../cloud-knowledge/client/getEnabledKbs.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { questionScreenTexts } from "../../shell/i18n/texts/questionScreen.ts";

/** What visitors will hear from. Without a knowledge base that may be things that nobody has promised. */
export function HeardKnowledge() {
  const { noKnowledge, heard, quotedName, nameSeparator } = useTexts(questionScreenTexts);
  const user = useAuthStore((state) => state.user);
  const [names, setNames] = useState<string[]>();
  useEffect(() => {
    if (!user) return setNames([]);
    let isCurrent = true;
    getEnabledKbs().then(
      (bases) => isCurrent && setNames(bases.map(({ Name }) => Name)),
      // A service that cannot be reached tells nothing.
      () => isCurrent && setNames(undefined),
    );
    return () => {
      isCurrent = false;
    };
  }, [user]);
  if (!names) return null;
  if (names.length === 0) return <p className="text-list text-warning">{noKnowledge}</p>;
  return (
    <p className="wrap-anywhere text-list text-secondary">
      {format(heard, { names: names.map((name) => format(quotedName, { name })).join(nameSeparator) })}
    </p>
  );
}
