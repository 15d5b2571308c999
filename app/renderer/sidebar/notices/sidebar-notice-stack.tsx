import { ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Button, Icon } from '../../kit';
import './notices.css';

interface SidebarNoticeStackProps {
  welcome?: ReactNode;
  usage?: ReactNode;
  /** An invitation notice. It is always rendered, and `hasInvitation` says whether it currently shows anything. */
  invitation?: ReactNode;
  hasInvitation: boolean;
  aiTool?: ReactNode;
}

/** Shows one notice at a time, with a button that switches to the next one. */
export function SidebarNoticeStack({
  welcome,
  usage,
  invitation,
  hasInvitation,
  aiTool,
}: SidebarNoticeStackProps) {
  const [selected, setSelected] = useState('welcome');
  const notices = [
    { id: 'welcome', notice: welcome, isPresent: Boolean(welcome) },
    { id: 'usage', notice: usage, isPresent: Boolean(usage) },
    { id: 'invitation', notice: invitation, isPresent: hasInvitation },
    { id: 'ai-tool', notice: aiTool, isPresent: Boolean(aiTool) },
  ];
  const present = notices.filter(({ isPresent }) => isPresent);
  const index = Math.max(
    0,
    present.findIndex(({ id }) => id === selected),
  );
  const nextNotice = present[(index + 1) % present.length];
  return (
    <section
      className="sidebar-notice-stack"
      aria-label="Account notices"
      hidden={present.length === 0}
    >
      {notices.map(({ id, notice }) => (
        <div key={id} hidden={id !== present[index]?.id}>
          {notice}
        </div>
      ))}
      {nextNotice && present.length > 1 && (
        <Button
          variant="ghost"
          size="xs"
          className="sidebar-notice-stack__next"
          title="Next notice"
          aria-label={`Next notice, ${index + 1} of ${present.length}`}
          onClick={() => setSelected(nextNotice.id)}
        >
          <span aria-hidden="true">
            {index + 1}/{present.length}
          </span>
          <Icon icon={ChevronRight} size={12} />
        </Button>
      )}
    </section>
  );
}
