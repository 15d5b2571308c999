import type { ReactNode } from 'react';
import { classNames, Skeleton } from '../kit';
import { ChatFetchStatus } from './chat-fetch-status';
import './chat-page.css';

/** What a chat's page looks like before any of it is drawn: a new one begins with its field. */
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
