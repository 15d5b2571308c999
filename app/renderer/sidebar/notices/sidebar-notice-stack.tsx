/*
 * Shows up to four account notices in one place, one at a time. All of them are rendered on each
 * pass and only hidden, so a notice keeps its own state while another is shown. The only state
 * here is the selected id. What is visible follows from that id and from which notices are
 * present, so a notice that disappears needs no clean-up.
 */
import { ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Button, Icon } from '../../kit';
import './notices.css';

interface SidebarNoticeStackProps {
  welcome?: ReactNode;
  usage?: ReactNode;
  /**
   * The notice about invitations. It is rendered even when it is empty, so check `hasInvitation` to find out whether it
   * shows anything.
   */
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
  const shownNotices = notices.filter(({ isPresent }) => isPresent);
  // `findIndex` returns -1 if the selected notice isn't present, and `Math.max` turns that into
  // the first present one. With only usage and AI tool present and 'welcome' selected, the index
  // is 0 and the button reads 1/2.
  const index = Math.max(
    0,
    shownNotices.findIndex(({ id }) => id === selected),
  );
  // Wraps around: from index 1 of 2, (1 + 1) % 2 is 0. Without notices, the remainder is NaN and
  // this is undefined, which is why the button checks it.
  const nextNotice = shownNotices[(index + 1) % shownNotices.length];
  return (
    <section
      className="sidebar-notice-stack"
      aria-label="Account notices"
      hidden={shownNotices.length === 0}
    >
      {notices.map(({ id, notice }) => (
        <div key={id} hidden={id !== shownNotices[index]?.id}>
          {notice}
        </div>
      ))}
      {nextNotice && shownNotices.length > 1 && (
        <Button
          variant="ghost"
          size="xs"
          className="sidebar-notice-stack__next"
          title="Next notice"
          aria-label={`Next notice, ${index + 1} of ${shownNotices.length}`}
          onClick={() => setSelected(nextNotice.id)}
        >
          <span aria-hidden="true">
            {index + 1}/{shownNotices.length}
          </span>
          <Icon icon={ChevronRight} size={12} />
        </Button>
      )}
    </section>
  );
}
