import { FileText, Folder, Plus } from "lucide-react";
import { useI18n } from "../../../shell/i18n/language.ts";
import { Button } from "../../../shell/ui/Button.tsx";
import { Menu, MenuItem } from "../../../shell/ui/Menu.tsx";

interface AttachmentPickerButtonProps {
  onPickFiles: () => void;
  onPickFolder: () => void;
}

export function AttachmentPickerButton({ onPickFiles, onPickFolder }: AttachmentPickerButtonProps) {
  const { t } = useI18n();
  const { attach, attachFiles, attachFolder } = t.chatExtras.composer;
  return (
    <Menu
      side="top"
      trigger={
        <Button variant="ghost" size="icon" aria-label={attach} title={attach}>
          <Plus size={18} />
        </Button>
      }
    >
      <MenuItem icon={<FileText size={14} className="text-muted" />} onSelect={onPickFiles}>
        {attachFiles}
      </MenuItem>
      <MenuItem icon={<Folder size={14} className="text-muted" />} onSelect={onPickFolder}>
        {attachFolder}
      </MenuItem>
    </Menu>
  );
}
