import type { ReactNode } from 'react';
import { classNames, Skeleton } from '../kit';
import { ChatFetchStatus } from './chat-fetch-status';
import './chat-page.css';

/** Shown until the chat page has been rendered. For a new chat, this is only a placeholder for the composer. */
export const ChatPlaceholder = ({ header, isNew }: { header: ReactNode; isNew: boolean }) => (
  <section className={classNames('chat-area', isNew && 'chat-area--landing')}>
    {header}
    <div className="chat-page__conversation">
      {isNew ? (
        <div className="chat-controls">
          <Skeleton className="chat-placeholder__field" />
        </div>
      ) : (
        <div className="chat-viewport-loader">
          <ChatFetchStatus showSkeleton />
        </div>
      )}
    </div>
  </section>
);
