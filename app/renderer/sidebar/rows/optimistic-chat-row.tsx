/*
 * Draws a stand-alone list item that looks like the row of a running chat and is marked as the
 * current page. It has no state or click handler. The preview uses the same `WORKING_LABEL` as
 * `getChatRowText`, so the wording matches a busy row from the loaded list.
 */
import { LoaderCircle } from 'lucide-react';
import { Icon } from '../../kit';
import { WORKING_LABEL } from './row-text';

/** The row of a chat that is being created, until the loaded list contains it. */
export function OptimisticChatRow({ id, title, top }: { id: string; title: string; top: number }) {
  // The caller positions the row: `top` is a number, which React writes as pixels.
  return (
    <li
      data-conversation-id={id}
      data-testid="sidebar-optimistic-chat"
      className="sidebar-row"
      style={{ top }}
    >
      <div
        role="status"
        aria-label={`Starting chat: ${title}`}
        aria-current="page"
        className="u-nav-row u-nav-row--chat is-active"
      >
        <div className="u-nav-row__main">
          <span dir="auto" className="u-nav-row__title u-nav-row__typed">
            {title}
          </span>
          <span className="chat-status chat-status--primary">
            <Icon icon={LoaderCircle} size={14} className="is-spinning" />
          </span>
          <span className="u-nav-row__preview">{WORKING_LABEL}</span>
        </div>
      </div>
    </li>
  );
}
