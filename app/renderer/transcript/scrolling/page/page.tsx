/*
 * Renders a sample chat whose rows, history and size can be changed from outside through
 * `window.transcript`. `Page` owns the rows and passes them to `Chat`, which connects the
 * viewport, the search, the minimap and the button to the same scroll container. Changes made
 * through `window.transcript` are flushed synchronously, so the DOM is up to date when each call
 * returns. The state of the rows outlives `Chat`, which can be removed and mounted again.
 */
import { ArrowDown } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { FindInChatBar } from '../../../conversation/find/find-in-chat-bar';
import type { TranscriptRow } from '../../../conversation/rows/transcript-row';
import { createConversationThread } from '../../../conversation/thread/conversation-thread';
import { Button, Icon, ThemeRoot } from '../../../kit';
import { ChatViewportLatestButton } from '../chat-latest-button';
import { ChatMessageList } from '../chat-message-list';
import { ConversationMinimap } from '../conversation-minimap';
import { useChatViewport, useIsViewportReady } from '../use-chat-viewport';
import { useTranscriptFinder } from '../use-find-viewport';
import '../../../styles/index.css';
import './page.css';
import { createSampleRow, createSampleRows } from './sample-rows';

const HISTORY_PAGE_SIZE = 20;

const textOf = (row: TranscriptRow) => (row.type === 'notice' ? '' : row.content);

/**
 * Opening the details adds a block of 600 pixels above the text, which changes the height of a row
 * that was already rendered. The button's `aria-expanded` matches the selector by which
 * `watchScrollIntent` recognizes such toggles.
 */
function Row({ row }: { row: TranscriptRow }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <article>
      {row.type === 'user' && (
        <Button variant="ghost" size="sm" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          Details of {row.rowId}
        </Button>
      )}
      {isOpen && <div style={{ height: 600 }}>More</div>}
      <p>{textOf(row)}</p>
    </article>
  );
}

/**
 * Defined outside the component so that the function stays the same in every render of `Chat`.
 */
const renderRow = (row: TranscriptRow) => <Row row={row} />;

/**
 * Both loading flags are constantly false, because the rows are created synchronously and there is
 * no time in which a request is pending.
 */
function Chat({ rows, older }: { rows: TranscriptRow[]; older: { has: boolean; load(): void } }) {
  const chat = useChatViewport({
    conversationId: 'conversation',
    viewportScopeId: 'host',
    messages: rows,
    isLoadingConversation: false,
    isLoadingOlder: false,
    hasMoreOlder: older.has,
    loadOlder: older.load,
  });
  const isViewportReady = useIsViewportReady(chat.viewport);
  // The initializer runs on mounting, so later renders keep the same thread.
  const [thread] = useState(() => createConversationThread(null, null, [], () => {}));
  const findViewport = useTranscriptFinder(chat.viewport, chat.messagesContainerRef, {
    rows,
    liveRows: rows,
    history: { leaveFor() {} },
    // Reports success without loading anything, so a search covers just the rows that are already
    // in `rows`.
    loadWhole: async () => true,
    thread,
  });
  const [isFinding, setFinding] = useState(false);
  return (
    <div className="transcript-page__chat">
      <Button className="transcript-page__find" onClick={() => setFinding(!isFinding)}>
        Find
      </Button>
      <FindInChatBar isOpen={isFinding} onClose={() => setFinding(false)} viewport={findViewport} />
      <section
        ref={chat.messagesContainerRef}
        className="chat-thread-scroll"
        data-viewport-ready={isViewportReady}
        aria-label="Conversation"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: allows scrolling with the keyboard
        tabIndex={0}
      >
        <div ref={chat.chatThreadRef} className="chat-thread">
          <ChatMessageList messages={rows} viewport={chat.viewport} renderRow={renderRow} />
        </div>
      </section>
      <ConversationMinimap
        messages={rows}
        scrollState={chat.scrollState}
        scrollContainerRef={chat.messagesContainerRef}
        onNavigateSection={(key) => chat.navigateToSection(key, 'smooth')}
      />
      <ChatViewportLatestButton
        scrollState={chat.scrollState}
        enabled={isViewportReady}
        aria-label="Scroll to bottom"
        onClick={() => chat.followLatest('smooth')}
      >
        <Icon icon={ArrowDown} />
      </ChatViewportLatestButton>
    </div>
  );
}

/** Shows a sample chat. Tests call functions such as `transcript.grow()` to change it. */
function Page() {
  // For example, `?rows=50` starts with 50 rows. Without the parameter there are 1000.
  const count = Number(new URLSearchParams(location.search).get('rows') ?? 1000);
  // Numbering starts at 10,000 to leave lower numbers for older rows that are added in front.
  const [rows, setRows] = useState(() => createSampleRows(10_000, 10_000 + count));
  const [isOpen, setOpen] = useState(true);
  const [fieldHeight, setFieldHeight] = useState(100);
  // The number of older pages that can still be loaded. It starts at 0, so `Chat` is told that
  // there is no older history until `setHistory` is called.
  const [history, setHistory] = useState(0);
  // Uses updater functions instead of reading the state, so the callback never changes and the
  // effect below doesn't have to run again.
  const loadOlder = useCallback(() => {
    setHistory((pages) => pages - 1);
    setRows((current) => {
      // `row-10000` gives 10000, so rows 9980 to 9999 are put in front. Without rows this is NaN,
      // which creates an empty page.
      const first = Number(current[0]?.rowId.slice(4));
      return [...createSampleRows(first - HISTORY_PAGE_SIZE, first), ...current];
    });
  }, []);
  useEffect(() => {
    // `flushSync` renders before it returns. Otherwise a caller that measures the page right after
    // a change could still see the old layout.
    const setRowsNow = (change: (current: TranscriptRow[]) => TranscriptRow[]) =>
      flushSync(() => setRows(change));
    Object.assign(window, {
      transcript: {
        // Closing unmounts `Chat` and opening mounts a new one, with the same rows. This is how
        // leaving a conversation and coming back can be simulated.
        setOpen: (open: boolean) => flushSync(() => setOpen(open)),
        setFieldHeight: (height: number) => flushSync(() => setFieldHeight(height)),
        setHistory: (pages: number) => flushSync(() => setHistory(pages)),
        /** Appends text to the row with the given key, or to the latest row if there is no key. */
        grow: (key?: string) =>
          setRowsNow((current) => {
            // Only the matching row gets a new object; the others are passed on unchanged. If the
            // key belongs to a notice or to no row, nothing grows.
            const grown = key ?? current.at(-1)?.rowId;
            return current.map((row) =>
              row.type !== 'notice' && row.rowId === grown
                ? { ...row, content: `${row.content} ${'And so on, line by line. '.repeat(9)}` }
                : row,
            );
          }),
        // Continues the numbering, so prompts and answers keep alternating: after `row-10999`, an
        // answer, comes `row-11000`, a prompt.
        add: () =>
          setRowsNow((current) => [
            ...current,
            createSampleRow(Number(current.at(-1)?.rowId.slice(4)) + 1),
          ]),
        remove: (key: string) =>
          setRowsNow((current) => current.filter(({ rowId }) => rowId !== key)),
        // Both state updates of `loadOlder` are rendered together.
        loadOlder: () => flushSync(loadOlder),
      },
    });
  }, [loadOlder]);
  return (
    <ThemeRoot>
      <div className="transcript-page">
        {isOpen && <Chat rows={rows} older={{ has: history > 0, load: loadOlder }} />}
        <footer className="transcript-page__field" style={{ height: fieldHeight }}>
          <h1>Scrolling</h1>
        </footer>
      </div>
    </ThemeRoot>
  );
}

const root = document.getElementById('root');
if (root) createRoot(root).render(<Page />);
