/*
 * Draws a sidebar with all projects, all active chats and an account footer. The projects come
 * from the caller's query, whereas the chats are read here in pages, and only for the rows near
 * the visible part of the list. Each page carries a reading of the live records' clock, so that a
 * title or activity told by the realtime channel can be weighed against what the page says. The
 * first page is always requested, because its total gives the virtual list its length, which in
 * turn decides the rows and further pages that are needed.
 */
import { type UseQueryResult, useQueries, useQueryClient } from '@tanstack/react-query';
import { useVirtualizer } from '@tanstack/react-virtual';
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { useDesktopSetupStatus } from '../account/desktop-setup/desktop-setup-gate';
import { DesktopSetupProgress } from '../account/desktop-setup/desktop-setup-progress';
import { usePromptPreview } from '../conversation/prompt-preview';
import { PersonAvatar } from '../identity/person-avatar';
import { projectIconFor } from '../identity/project-icon';
import { Button, classNames, DotMatrixSpinner, ErrorBanner, Icon, Skeleton } from '../kit';
import { cloudApi } from '../services/cloud/cloud-api';
import type { Conversation } from '../services/cloud/conversations/conversation';
import { failureText } from '../services/cloud/errors/failure-text';
import type { Project } from '../services/cloud/projects/project';
import { LiveRecords } from '../services/realtime/live-records';
import { userRealtimeChannel } from '../services/realtime/user-realtime-channel';
import { useAuth } from '../services/session/auth-provider';
import './plain-sidebar.css';

/**
 * Serves both as the limit of a request and as the divisor that maps a row to its page, so the two
 * can't drift apart. Row 250 is entry 50 of page 2, which is read from offset 200.
 */
const PAGE_SIZE = 100;
/**
 * In pixels. Rows aren't measured after rendering, so this number alone sets their positions and
 * the height of the list. If the style sheet makes rows taller, they overlap.
 */
const ROW_HEIGHT = 44;

interface ConversationPage {
  /** When the read began, counted with what the channel told. */
  readAt: number;
  conversations: Conversation[];
  /**
   * IDs of the chats that were running when the page was read. It is empty if the statuses
   * couldn't be loaded.
   */
  running: Set<string>;
  /**
   * Counts all active chats, not just those on this page.
   */
  total: number;
}

type LiveConversations = LiveRecords<{ title: string | null; running: boolean }>;

/** What the user's channel tells of single chats, and when. */
function useLiveConversations(): LiveConversations {
  // The initializer runs once, so the same records last as long as the component. A new object on
  // each render would lose what the channel has told.
  const [live] = useState<LiveConversations>(() => new LiveRecords());
  // Draws the list again when the value of `lastDrawn` changes. React calls both functions
  // detached from `live`, so they must work without `this`.
  useSyncExternalStore(live.subscribe, live.lastDrawn);
  useEffect(() => {
    const updated = (change: { conversationId: string; title: string | null }) =>
      live.tell(change.conversationId, 'title', change.title);
    const activityChanged = (change: { conversationId: string; running: boolean }) =>
      live.tell(change.conversationId, 'running', change.running);
    userRealtimeChannel.on('conversationUpdated', updated);
    userRealtimeChannel.on('conversationActivityChanged', activityChanged);
    // Needs the same function objects that were passed to `on`, which is why both handlers are
    // kept in constants.
    return () => {
      userRealtimeChannel.off('conversationUpdated', updated);
      userRealtimeChannel.off('conversationActivityChanged', activityChanged);
    };
  }, [live]);
  return live;
}

/**
 * Reads one page in two steps, as the statuses can only be asked for once the IDs are known. A
 * failure of the first request fails the page, but a failure of the second only leaves its chats
 * without a running mark.
 */
async function readPage(index: number, live: LiveConversations): Promise<ConversationPage> {
  // Taken before the request. An event that arrives while the request is under way then counts as
  // later than the page, and isn't overruled by an answer that may be older.
  const readAt = live.now();
  const { conversations, total } = await cloudApi.listConversations({
    status: 'active',
    limit: PAGE_SIZE,
    offset: index * PAGE_SIZE,
  });
  const ids = conversations.map(({ id }) => id);
  // Without the service the list itself may still come from this computer.
  const statuses = await cloudApi.getActorStatuses(ids).catch(() => ({}));
  const running = Object.entries(statuses).filter(([, status]) => status.running);
  return { readAt, conversations, total, running: new Set(running.map(([id]) => id)) };
}

/**
 * Both formatters follow the default locale of the runtime and are created once, because creating
 * one costs far more than using it.
 */
const shortDate = new Intl.DateTimeFormat(undefined, { day: 'numeric', month: 'short' });
const shortTime = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });

/**
 * Gives the time of day for today and otherwise the day and month, without a year. "Today" is
 * judged in the local time zone, so a chat from 23:50 changes to a date ten minutes later, at the
 * next render. The text must be a valid date, since formatting an invalid one throws.
 */
function whenOf(time: string | undefined): string {
  if (!time) return '';
  const date = new Date(time);
  const isToday = date.toDateString() === new Date().toDateString();
  return (isToday ? shortTime : shortDate).format(date);
}

interface ConversationListProps {
  refreshKey: number;
  projects: readonly Project[];
  activeConversationId: string | null;
  isActiveConversationBusy: boolean;
  onSelectConversation(conversation: Conversation): void;
  prefetchConversation: ((id: string) => void) | null;
}

function ConversationList({
  refreshKey,
  projects,
  activeConversationId,
  isActiveConversationBusy,
  onSelectConversation,
  prefetchConversation,
}: ConversationListProps) {
  const live = useLiveConversations();
  const client = useQueryClient();
  // Zero means that no refresh was asked for yet. Any other new value makes all pages stale,
  // because the key is a prefix of `['conversations', 0]`, `['conversations', 1]` and so on, and
  // the pages in use are read again.
  useEffect(() => {
    if (refreshKey > 0) void client.invalidateQueries({ queryKey: ['conversations'] });
  }, [client, refreshKey]);
  const scroller = useRef<HTMLDivElement>(null);
  // Kept in the state because the virtualizer needs the count before the queries below have run.
  // It starts at 0, so the first render has no rows and requests only page 0.
  const [total, setTotal] = useState(0);
  const rows = useVirtualizer({
    count: total,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 8,
  }).getVirtualItems();
  // The page of each rendered row: rows 95 to 104 give 0 five times and then 1 five times.
  const shown = rows.map(({ index }) => Math.floor(index / PAGE_SIZE));
  // The set drops the repeated indexes. Page 0 stays in even when it is scrolled far out of view,
  // so there is a source for the total before any row exists.
  const pageIndexes = [...new Set([0, ...shown])];
  const pages = useQueries({
    queries: pageIndexes.map((index) => ({
      queryKey: ['conversations', index],
      queryFn: () => readPage(index, live),
      staleTime: 30_000,
    })),
  });
  // `useQueries` returns its results in the order of its queries, so the place in `pageIndexes`
  // finds the matching page. The value is undefined while a page is loading.
  const pageAt = new Map(pageIndexes.map((index, place) => [index, pages[place]?.data]));
  // Picks the loaded page whose read began last, because its total is the most recent. With page 0
  // read at 3 and page 1 at 5, page 1 wins. The result is null until a page is loaded.
  const newest = pages
    .flatMap(({ data }) => data ?? [])
    .reduce<ConversationPage | null>((a, b) => (a && a.readAt > b.readAt ? a : b), null);
  // Setting the state while rendering makes React repeat the render at once, now with the right
  // number of rows. The comparison is essential: without it, each render would cause another.
  if (newest && newest.total !== total) setTotal(newest.total);
  // A page that still has data from an earlier read doesn't count as failed, so an unsuccessful
  // refresh leaves the list as it is, without a banner.
  const failed = pages.find(({ error, data }) => error && !data);

  return (
    <section className="plain-sidebar__conversations" aria-labelledby="conversations-title">
      <h2 id="conversations-title">
        Conversations <span>{newest?.total.toLocaleString()}</span>
      </h2>
      {failed?.error && (
        <ErrorBanner
          title={failureText(failed.error, 'Failed to list conversations')}
          action={{ label: 'Retry', onClick: () => void failed.refetch() }}
        />
      )}
      {newest?.total === 0 && <p>No conversations yet</p>}
      {!newest && !failed && <LoadingRows />}
      <div ref={scroller} className="plain-sidebar__scroller">
        <ul style={{ height: total * ROW_HEIGHT }}>
          {rows.map(({ index, start }) => {
            // Undefined if the page isn't loaded, for example after a quick scroll. The row then
            // shows a placeholder of the same place in the list.
            const page = pageAt.get(Math.floor(index / PAGE_SIZE));
            // Also undefined if the page holds fewer chats than the total promises, which again
            // gives a placeholder.
            const conversation = page?.conversations[index % PAGE_SIZE];
            // A row without a chat yields undefined, which differs from the null that stands for
            // no open chat, so placeholders aren't marked as active.
            const isActive = conversation?.id === activeConversationId;
            return (
              <li key={index} style={{ transform: `translateY(${start}px)` }}>
                {page && conversation ? (
                  <ConversationRow
                    conversationId={conversation.id}
                    title={live.latest(conversation.id, 'title', conversation.title, page.readAt)}
                    isRunning={
                      (isActive && isActiveConversationBusy) ||
                      live.latest(
                        conversation.id,
                        'running',
                        page.running.has(conversation.id),
                        page.readAt,
                      )
                    }
                    isActive={isActive}
                    project={projects.find(({ id }) => id === conversation.project_id)}
                    updatedAt={conversation.updated_at}
                    onSelect={() => onSelectConversation(conversation)}
                    onApproach={() => prefetchConversation?.(conversation.id)}
                  />
                ) : (
                  <Skeleton className="plain-sidebar__placeholder" />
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
    <ul aria-label="Loading">
      {[0, 1, 2].map((row) => (
        <li key={row}>
          <Skeleton className="plain-sidebar__placeholder" />
        </li>
      ))}
    </ul>
  );
}

interface ConversationRowProps {
  conversationId: string;
  title: string | null;
  isRunning: boolean;
  isActive: boolean;
  /**
   * Undefined if the chat has no project, or if its project isn't in the list, which is also the
   * case while the projects are loading.
   */
  project: Project | undefined;
  updatedAt: string | undefined;
  onSelect(): void;
  /**
   * Called when the pointer enters the row or the row gets the focus, so that the chat can be
   * fetched before it is selected. It may be called many times for the same row.
   */
  onApproach(): void;
}

function ConversationRow({
  conversationId,
  title,
  isRunning,
  isActive,
  project,
  updatedAt,
  onSelect,
  onApproach,
}: ConversationRowProps) {
  // The hook gets the title too, since a preview is only needed while there is none. An empty
  // title is treated like null below, and the last resort is "New conversation".
  const promptPreview = usePromptPreview(conversationId, title);
  return (
    <button
      type="button"
      aria-current={isActive ? 'page' : undefined}
      className={classNames('u-nav-row u-nav-row--chat', isActive && 'is-active')}
      onClick={onSelect}
      onPointerEnter={onApproach}
      onFocus={onApproach}
    >
      <span className="u-nav-row__title">{title || promptPreview || 'New conversation'}</span>
      {isRunning ? (
        <DotMatrixSpinner size={14} />
      ) : (
        <time dateTime={updatedAt}>{whenOf(updatedAt)}</time>
      )}
      <span className="u-nav-row__preview">
        {isRunning ? 'Working' : (project?.name ?? 'No project')}
      </span>
    </button>
  );
}

/**
 * Unlike the chats, the projects aren't virtualized: each one gets a row, in the order given by
 * the caller.
 */
function ProjectList({
  projects,
  activeProjectId,
  onOpenProject,
}: {
  projects: readonly Project[];
  activeProjectId: string | undefined;
  onOpenProject(project: Project): void;
}) {
  return (
    <ul className="plain-sidebar__projects">
      {projects.map((project) => (
        <li key={project.id}>
          <button
            type="button"
            aria-current={project.id === activeProjectId ? 'true' : undefined}
            className={classNames('u-nav-row', project.id === activeProjectId && 'is-active')}
            onClick={() => onOpenProject(project)}
          >
            <Icon icon={projectIconFor(project.icon)} />
            <span className="u-nav-row__text">{project.name}</span>
            <span>{project.conversation_count ?? 0}</span>
          </button>
        </li>
      ))}
    </ul>
  );
}

function SignOutButton() {
  const { logout } = useAuth();
  const [isSigningOut, setIsSigningOut] = useState(false);
  const [error, setError] = useState<string | null>(null);

  // Catches its own errors, so the click handler can ignore the promise. The button is disabled
  // first, which prevents a second sign-out during the first.
  const signOut = async () => {
    setIsSigningOut(true);
    setError(null);
    try {
      await logout();
    } catch (cause) {
      setError(failureText(cause, 'Could not sign out. Please try again.'));
      // Only a failure enables the button again. After a success it stays disabled for as long as
      // it is still shown.
      setIsSigningOut(false);
    }
  };

  return (
    <>
      {error && <ErrorBanner title={error} />}
      <Button variant="ghost" size="xs" disabled={isSigningOut} onClick={() => void signOut()}>
        {isSigningOut ? 'Signing out…' : 'Sign out'}
      </Button>
    </>
  );
}

function Footer() {
  const { user } = useAuth();
  const setup = useDesktopSetupStatus();
  // Empty strings are skipped as well as missing values, so the name shown is never blank.
  const name = user?.display_name || user?.primary_email || 'You';
  return (
    <footer className="plain-sidebar__footer">
      {setup && setup.phase !== 'ready' && <DesktopSetupProgress status={setup} compact />}
      <div className="plain-sidebar__account">
        <PersonAvatar size="sm" name={name} seed={user?.primary_email ?? name} />
        <span className="u-nav-row__text">{name}</span>
        <SignOutButton />
      </div>
    </footer>
  );
}

/**
 * Takes the props of the chat list except `projects`, which the sidebar fills in from the query,
 * with an empty list until there is data.
 */
export interface PlainSidebarProps extends Omit<ConversationListProps, 'projects'> {
  projectsQuery: UseQueryResult<Project[]>;
  activeProjectId: string | undefined;
  onOpenProject(project: Project): void;
}

/** All projects and chats, as plain lists. */
export function PlainSidebar({
  projectsQuery: { data: projects, error, refetch },
  activeProjectId,
  onOpenProject,
  ...conversationList
}: PlainSidebarProps) {
  return (
    <div className="plain-sidebar">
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
        {projects?.length === 0 && <p>No projects yet</p>}
        {!projects && !error && <LoadingRows />}
        {projects && (
          <ProjectList
            projects={projects}
            activeProjectId={activeProjectId}
            onOpenProject={onOpenProject}
          />
        )}
      </section>
      <ConversationList {...conversationList} projects={projects ?? []} />
      <Footer />
    </div>
  );
}
