/*
 * Shows a signed-in user's projects and conversations, or the invite page if the address holds an
 * invite token. Conversations are read in pages as their rows scroll into view, and the realtime
 * channel's changes are laid over what was read. For that, one `LiveConversations` object is
 * shared by the channel's handlers, the page reads and the rows. Changes that can't be applied to
 * a row invalidate the queries instead. The projects are loaded once for both lists, because
 * conversation rows show project names.
 */
import { useQueries, useQuery, useQueryClient } from '@tanstack/react-query';
import { useVirtualizer } from '@tanstack/react-virtual';
import { Folder } from 'lucide-react';
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { Button, DotMatrixSpinner, EmptyState, ErrorBanner, Icon, Skeleton } from '../kit';
import { cloudApi } from '../services/cloud/cloud-api';
import type { Conversation } from '../services/cloud/conversations/conversation';
import { failureText } from '../services/cloud/errors/failure-text';
import type { Project } from '../services/cloud/projects/project';
import {
  navigateTo,
  routeInviteToken,
  subscribeToNavigation,
} from '../services/navigation/route-history';
import { LiveRecords } from '../services/realtime/live-records';
import { userRealtimeChannel } from '../services/realtime/user-realtime-channel';
import { useAuth } from '../services/session/auth-provider';
import { useOnAuthRecovered } from '../services/session/on-auth-recovered';
import { InviteJoinPage } from '../sign-in/invite-page';
import './signed-in-page.css';

/**
 * Serves both as the request limit and to find a row's page, so the two can't drift apart. Row 250
 * is at place 50 of page 2, which is read from offset 200.
 */
const PAGE_SIZE = 100;
/**
 * In pixels. The virtualizer's estimate, each row and the height of the whole list use it, so rows
 * of another height would overlap or leave gaps.
 */
const ROW_HEIGHT = 52;
/** However much is told at once, the page draws it in steps that far apart. */
const STEP_MS = 100;

interface ConversationPage {
  /** When the read began, counted with what the channel told. */
  readAt: number;
  conversations: Conversation[];
  running: Set<string>;
  /**
   * Counts the conversations on all pages, not just those in this one.
   */
  total: number;
}

/** With the ids that the shown lists hold. */
class LiveConversations extends LiveRecords<{ title: string | null; running: boolean }> {
  /**
   * Filled by `readPage`. A title change for an id that isn't in here makes the lists reload.
   */
  readonly listed = new Set<string>();
}

/** Follows the user's channel, and reads the lists again when it cannot tell the whole change. */
function useLiveConversations(userId: string): LiveConversations {
  const queries = useQueryClient();
  // Kept in state so that the handlers, the page reads and the rows use the same object on every
  // render.
  const [live] = useState(() => new LiveConversations());
  useSyncExternalStore(live.subscribe, live.lastDrawn);

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const readAgain = () => {
      // The first call starts the timer and calls in the next 100 ms join it. They don't postpone
      // it, so a steady stream of events can't hold the reload back.
      timer ??= setTimeout(() => {
        timer = undefined;
        // Has no filter, so the project list is read again too, as a change of project access
        // requires.
        void queries.invalidateQueries();
      }, STEP_MS);
    };
    const updated = (change: { conversationId: string; title: string | null }) => {
      live.tell(change.conversationId, 'title', change.title);
      // An unknown id may be a new conversation, for which no loaded page has a row yet.
      if (!live.listed.has(change.conversationId)) readAgain();
    };
    // Only recorded, even for an unlisted id, since a start or stop of work by itself adds no row.
    const activityChanged = (change: { conversationId: string; running: boolean }) =>
      live.tell(change.conversationId, 'running', change.running);

    const rereadOn = [
      'conversationAccessChanged',
      'projectAccessChanged',
      'reconcileRequired',
    ] as const;
    for (const event of rereadOn) userRealtimeChannel.on(event, readAgain);
    userRealtimeChannel.on('conversationUpdated', updated);
    userRealtimeChannel.on('conversationActivityChanged', activityChanged);
    // Comes after the handlers are registered, so that no event is missed right after connecting.
    void userRealtimeChannel.connect(userId);
    return () => {
      // Without this, a pending reload would still run after the list is gone or the user has
      // changed.
      clearTimeout(timer);
      for (const event of rereadOn) userRealtimeChannel.off(event, readAgain);
      userRealtimeChannel.off('conversationUpdated', updated);
      userRealtimeChannel.off('conversationActivityChanged', activityChanged);
      userRealtimeChannel.disconnect();
    };
  }, [live, queries, userId]);
  // Outside the effect, so the handlers stay registered while the channel connects again.
  useOnAuthRecovered(() => void userRealtimeChannel.connect(userId));
  return live;
}

async function readPage(index: number, live: LiveConversations): Promise<ConversationPage> {
  // Taken before the request, so that a change told while it runs counts as newer than its answer.
  const readAt = live.now();
  const { conversations, total } = await cloudApi.listConversations({
    status: 'active',
    limit: PAGE_SIZE,
    offset: index * PAGE_SIZE,
  });
  const ids = conversations.map(({ id }) => id);
  // Done before the statuses are requested, so that a title change in the meantime doesn't cause a
  // needless reload.
  for (const id of ids) live.listed.add(id);
  // Without the service the list itself may still come from this computer.
  const statuses = await cloudApi.getActorStatuses(ids).catch(() => ({}));
  // Conversations without a status count as not running, which after a failed status request is
  // all of them.
  const running = Object.entries(statuses).filter(([, status]) => status.running);
  return { readAt, conversations, total, running: new Set(running.map(([id]) => id)) };
}

const shortDate = new Intl.DateTimeFormat(undefined, { day: 'numeric', month: 'short' });
const shortTime = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });

/**
 * Gives the time for today in the local time zone, such as 14:05, and otherwise the day and month
 * without the year. A missing time gives an empty text, but an unparsable one makes `format`
 * throw.
 */
function whenOf(time: string | undefined): string {
  if (!time) return '';
  const date = new Date(time);
  const isToday = date.toDateString() === new Date().toDateString();
  return (isToday ? shortTime : shortDate).format(date);
}

function ConversationList({ userId, projects }: { userId: string; projects: Project[] }) {
  const live = useLiveConversations(userId);
  const scroller = useRef<HTMLDivElement>(null);
  // The virtualizer needs the total before the pages are known, and the pages depend on its rows.
  // Keeping the total in state breaks this circle: it starts at 0, and the first page read
  // supplies it.
  const [total, setTotal] = useState(0);
  const rows = useVirtualizer({
    count: total,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 8,
  }).getVirtualItems();
  const shown = rows.map(({ index }) => Math.floor(index / PAGE_SIZE));
  // Page 0 is always included, because without a total there are no rows that could ask for a
  // page. Rows 95 to 108 give pages 0 and 1.
  const pageIndexes = [...new Set([0, ...shown])];
  const pages = useQueries({
    queries: pageIndexes.map((index) => ({
      queryKey: ['conversations', index],
      queryFn: () => readPage(index, live),
      staleTime: 30_000,
    })),
  });
  // Results come in the order of `pageIndexes`, so the place in one list fits the other.
  const pageAt = new Map(pageIndexes.map((index, place) => [index, pages[place]?.data]));
  // Pages may be read at different times and disagree on the total. If one read at 4 says 120 and
  // one read at 9 says 121, 121 is used.
  const newest = pages
    .flatMap(({ data }) => data ?? [])
    .reduce<ConversationPage | null>((a, b) => (a && a.readAt > b.readAt ? a : b), null);
  // Sets state while rendering, which makes React render again at once. The comparison keeps this
  // from looping.
  if (newest && newest.total !== total) setTotal(newest.total);
  // A page that fails to reload but still has data keeps its rows and shows no error.
  const failed = pages.find(({ error, data }) => error && !data);

  return (
    <section className="signed-in__conversations" aria-labelledby="conversations-title">
      <h2 id="conversations-title">
        Conversations <span>{newest?.total.toLocaleString()}</span>
      </h2>
      {failed?.error && (
        <ErrorBanner
          title={failureText(failed.error, 'Failed to list conversations')}
          action={{ label: 'Retry', onClick: () => void failed.refetch() }}
        />
      )}
      {newest?.total === 0 && <EmptyState kind="subagents" title="No conversations yet" />}
      {!newest && !failed && <LoadingRows />}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it */}
      <div ref={scroller} className="signed-in__scroller" tabIndex={0}>
        <ul style={{ height: total * ROW_HEIGHT }}>
          {rows.map(({ index, start }) => {
            const page = pageAt.get(Math.floor(index / PAGE_SIZE));
            // Undefined while the page is loading or if it holds fewer rows than expected. The row
            // then shows a placeholder.
            const conversation = page?.conversations[index % PAGE_SIZE];
            return (
              <li key={index} style={{ transform: `translateY(${start}px)`, height: ROW_HEIGHT }}>
                {page && conversation ? (
                  <ConversationRow
                    title={live.latest(conversation.id, 'title', conversation.title, page.readAt)}
                    isRunning={live.latest(
                      conversation.id,
                      'running',
                      page.running.has(conversation.id),
                      page.readAt,
                    )}
                    project={projects.find(({ id }) => id === conversation.project_id)}
                    updatedAt={conversation.updated_at}
                  />
                ) : (
                  <Skeleton className="signed-in__placeholder" />
                )}
              </li>
            );
          })}
        </ul>
      </div>
    </section>
  );
}

function LoadingRows() {
  return (
    <ul className="signed-in__loading" aria-label="Loading">
      {[0, 1, 2].map((row) => (
        <li key={row}>
          <Skeleton className="signed-in__placeholder" />
        </li>
      ))}
    </ul>
  );
}

function ConversationRow({
  title,
  isRunning,
  project,
  updatedAt,
}: {
  title: string | null;
  isRunning: boolean;
  /**
   * Also undefined until the projects are loaded, and the row says "No project" then.
   */
  project: Project | undefined;
  updatedAt: string | undefined;
}) {
  return (
    <>
      <div className="signed-in__text">
        <strong>{title || 'New conversation'}</strong>
        <span>{project?.name ?? 'No project'}</span>
      </div>
      {isRunning ? (
        <span className="signed-in__running">
          <DotMatrixSpinner size={14} /> Working
        </span>
      ) : (
        <time dateTime={updatedAt}>{whenOf(updatedAt)}</time>
      )}
    </>
  );
}

/**
 * A project whose `path` is null has no folder here, which the row says in place of the path.
 */
function ProjectList({ projects }: { projects: Project[] }) {
  return (
    <ul className="signed-in__scroller">
      {projects.map(({ id, name, path, conversation_count = 0 }) => (
        <li key={id}>
          <Icon icon={Folder} />
          <div className="signed-in__text">
            <strong>{name}</strong>
            <span title={path ?? undefined}>{path ?? 'Not on this computer'}</span>
          </div>
          <span>{conversation_count}</span>
        </li>
      ))}
    </ul>
  );
}

function SignOutButton() {
  const { logout } = useAuth();
  const [isSigningOut, setIsSigningOut] = useState(false);
  const [error, setError] = useState<string | null>(null);

  const signOut = async () => {
    setIsSigningOut(true);
    setError(null);
    try {
      await logout();
    } catch (cause) {
      setError(cause instanceof Error ? cause.message : 'Could not sign out. Please try again.');
      // Only a failure enables the button again. After a success it stays disabled, so that
      // `logout` isn't called twice.
      setIsSigningOut(false);
    }
  };

  return (
    <>
      {error && <ErrorBanner title={error} />}
      <Button variant="outline" disabled={isSigningOut} onClick={() => void signOut()}>
        {isSigningOut ? 'Signing out…' : 'Sign out'}
      </Button>
    </>
  );
}

export function SignedInPage() {
  const { user } = useAuth();
  // Read through the navigation subscription, so the page switches as soon as the address gains or
  // loses a token.
  const inviteToken = useSyncExternalStore(subscribeToNavigation, routeInviteToken);
  // Runs even while an invite is shown, because hooks must not come after the early returns below.
  const {
    data: projects,
    error,
    refetch,
  } = useQuery({
    queryKey: ['projects'],
    queryFn: cloudApi.listProjects,
  });
  if (inviteToken) {
    return (
      <>
        <Button variant="ghost" className="signed-in__back" onClick={() => navigateTo('/')}>
          All conversations
        </Button>
        <InviteJoinPage
          token={inviteToken}
          onJoined={(id) => navigateTo(`/chat/${encodeURIComponent(id)}`)}
        />
      </>
    );
  }
  if (!user) return null;
  // The conversation list gets an empty project list until the projects arrive, so neither list
  // waits for the other.
  return (
    <main className="signed-in">
      <header className="signed-in__header window-drag-region">
        <div className="signed-in__text">
          <h1>Vostrel</h1>
          <span>Signed in as {user.display_name || user.primary_email || 'you'}</span>
        </div>
        <SignOutButton />
      </header>
      <section aria-labelledby="projects-title">
        <h2 id="projects-title">
          Projects <span>{projects?.length}</span>
        </h2>
        {error && !projects && (
          <ErrorBanner
            title={failureText(error, 'Failed to list projects')}
            action={{ label: 'Retry', onClick: () => void refetch() }}
          />
        )}
        {projects?.length === 0 && <EmptyState kind="files" title="No projects yet" />}
        {!projects && !error && <LoadingRows />}
        {projects && <ProjectList projects={projects} />}
      </section>
      <ConversationList userId={user.id} projects={projects ?? []} />
    </main>
  );
}
