import type { ReactNode } from 'react';
import { ChatFetchStatus } from './chat-fetch-status';
import './chat-page.css';

/** What a chat's page looks like before any of it is drawn. */
export const ChatPlaceholder = ({ header }: { header: ReactNode }) => (
  <section className="chat-area">
    {header}
    <div className="chat-page__conversation">
      <div className="chat-viewport-loader">
        <ChatFetchStatus showSkeleton />
      </div>
    </div>
  </section>
);
