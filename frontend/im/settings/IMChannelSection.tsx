import { MessagesSquare, Plus } from "lucide-react";
import { useEffect, useState } from "react";
import { SettingsSectionHeader } from "../../settings/views/SettingsSectionHeader.tsx";
import { useTexts } from "../../shell/i18n/language.ts";
import { imChannelSettingsTexts } from "../../shell/i18n/texts/imChannelSettings.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { loadIMPlugins } from "../plugins/loadIMPlugins.ts";
import { useIMChannelStore } from "../store/channelStore.ts";
import { AddChannelForm } from "./AddChannelForm.tsx";
import { ChannelCard } from "./ChannelCard.tsx";

export default function IMChannelSection() {
  const texts = useTexts(imChannelSettingsTexts);
  const channels = useIMChannelStore((state) => state.channels);
  const [openId, setOpenId] = useState<string>();
  const [isAdding, setAdding] = useState(false);
  const [, setLoaded] = useState(false);
  // Draws the section again when the plugins are loaded. Only then does the form offer their platforms, and do their
  // channels have the right settings.
  useEffect(() => void loadIMPlugins().then(() => setLoaded(true)), []);

  const list = Object.values(channels);
  const add = (
    <Button variant={list.length > 0 ? "outline" : "default"} onClick={() => setAdding(true)}>
      <Plus size={15} />
      {texts.add}
    </Button>
  );
  return (
    <div className="space-y-6">
      <SettingsSectionHeader
        title={texts.title}
        description={texts.description}
        action={list.length > 0 && !isAdding && add}
      />
      {isAdding && (
        <AddChannelForm
          onClose={(channelId) => {
            setAdding(false);
            if (channelId) setOpenId(channelId);
          }}
        />
      )}
      {list.length > 0 && (
        <ul className="space-y-2">
          {list.map((channel) => (
            <ChannelCard
              key={channel.id}
              channel={channel}
              isOpen={channel.id === openId}
              onToggle={() => setOpenId(channel.id === openId ? undefined : channel.id)}
            />
          ))}
        </ul>
      )}
      {list.length === 0 && !isAdding && (
        <EmptyState
          className="rounded-card border border-border-strong border-dashed"
          icon={<MessagesSquare size={24} />}
          title={texts.empty}
          hint={texts.emptyHint}
          action={add}
        />
      )}
    </div>
  );
}
