import { ArrowLeft } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import type { GitOperation } from '../../../features/project-source/contract/git-actions';
import { EmptyState, ErrorBanner, Icon, PanelSkeleton } from '../../kit';
import type { RightRailBodyProps } from '../../regions';
import { usePlatform } from '../../services/platform/platform-provider';
import { type GitActionOutcome, useGitActions } from '../git-context/use-git-actions';
import { committedEntries, uncommittedEntries } from '../lists/change-sets';
import { fileDiffs } from '../lists/file-diffs';
import { useChangeLists } from '../lists/use-change-lists';
import { createChangeSource } from '../source/change-source';
import { CommittedChangesDetail, UncommittedChangesDetail } from './change-details';
import { LocalChangesSections, WorktreeChangesSection } from './checkout-section';
import {
  autoSelectedChangeKey,
  type CheckoutState,
  chatCheckouts,
  checkoutState,
  detailsOf,
} from './checkout-states';
import './changes-panel.css';

export type ChangesPanelProps = Pick<
  RightRailBodyProps,
  'projectPath' | 'remoteConversationId' | 'conversationId' | 'conversation' | 'isPanelActive'
>;

/** The checkouts of the chat, with what is known of their changes. */
function useCheckouts(
  props: ChangesPanelProps,
  view: ReturnType<typeof useGitActions>['actionView'],
) {
  const { projectPath, remoteConversationId, conversationId, isPanelActive } = props;
  const platform = usePlatform();
  const conversation = props.conversation?.id === conversationId ? props.conversation : null;
  const branch = view.git?.branch ?? null;
  const listed = useMemo(
    () =>
      chatCheckouts({ conversation, projectPath, branch }).flatMap((checkout) => {
        const workspacePath = checkout.id === 'local' ? null : checkout.path;
        const place = { projectPath: checkout.path, remoteConversationId, workspacePath };
        const source = createChangeSource(platform, place);
        return source ? { checkout, source, branch: checkout.branch } : [];
      }),
    [platform, conversation, projectPath, remoteConversationId, branch],
  );
  const { publishState } = view;
  const changes = useChangeLists(listed, { isActive: isPanelActive, publishState });
  return listed.map(({ checkout, source }, index) => ({
    source,
    state: checkoutState(checkout, changes[index] ?? { uncommitted: {}, committed: {} }),
  }));
}

function NothingListed({ state, isOpen }: { state?: CheckoutState; isOpen: boolean }) {
  const { uncommitted, committed } = state ?? {};
  if (uncommitted?.status === 'loading' || committed?.status === 'loading') {
    return <PanelSkeleton label="Loading changes" variant="list" count={5} />;
  }
  // That there was nothing when it could be read last says nothing.
  const failed = uncommitted?.error === undefined ? committed : uncommitted;
  if (failed?.error !== undefined) {
    return (
      <EmptyState
        kind="generic-error"
        title={`Couldn't load ${failed === uncommitted ? 'local' : 'committed'} changes`}
        description={failed.error}
      />
    );
  }
  return (
    <EmptyState
      kind="files"
      title="No changes yet"
      description={
        isOpen
          ? 'Uncommitted work, committed changes, and pull requests linked to this chat will appear here.'
          : 'Open a chat to see its linked pull requests.'
      }
    />
  );
}

/** What could not be read, over what could. */
function ReadingFailures({ state: { uncommitted, committed } }: { state: CheckoutState }) {
  const local = uncommitted.status === 'error' ? uncommitted.error : null;
  const ofBranch = committed.status === 'error' ? committed.error : null;
  return (
    <>
      {ofBranch !== null && ofBranch !== local && (
        <ErrorBanner title="Couldn't load committed changes" description={ofBranch} />
      )}
      {local !== null && <ErrorBanner title="Couldn't load local changes" description={local} />}
    </>
  );
}

function OpenChangesPanel(props: ChangesPanelProps) {
  const { conversation, conversationId, projectPath, isPanelActive } = props;
  const { actionView, activeAction, runGitAction } = useGitActions(props);
  const checkouts = useCheckouts(props, actionView);
  const states = checkouts.map(({ state }) => state);
  const [outcome, setOutcome] = useState<GitActionOutcome | null>(null);
  const [opened, setOpened] = useState<string | null>(null);

  const automatic = autoSelectedChangeKey(states);
  const details = checkouts.map((checkout) => ({ ...checkout, ...detailsOf(checkout.state) }));
  const wanted = opened ?? automatic;
  const shown = details.find(
    ({ uncommitted, committed }) => wanted && [uncommitted?.key, committed?.key].includes(wanted),
  );
  // Who reads it goes on reading, also when there is more to be listed.
  if (automatic && !opened) setOpened(automatic);
  // What was open has gone, with a commit for one: then the list is there again.
  if (opened && !shown && !states.some(({ uncommitted }) => uncommitted.status === 'loading')) {
    setOpened(null);
  }

  const [first] = details;
  const local = first?.uncommitted?.changes;
  const ofBranch = first?.committed?.changes;
  const firstFile = useMemo(
    () => (local && uncommittedEntries(local)[0]) ?? (ofBranch && committedEntries(ofBranch)[0]),
    [local, ofBranch],
  );
  const firstFileKey = first && firstFile && JSON.stringify([first.source.key, firstFile]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key names the file and its version
  useEffect(() => {
    if (isPanelActive && first && firstFile) {
      fileDiffs.load(first.source, firstFile).catch(() => {});
    }
  }, [isPanelActive, firstFileKey]);

  function go(key: string | null): void {
    setOutcome(null);
    setOpened(key);
  }
  async function commit(operation: GitOperation) {
    setOutcome(null);
    setOutcome(await runGitAction(operation));
  }
  const result = outcome && (
    <ErrorBanner
      tone={outcome.ok ? 'success' : 'error'}
      title={outcome.message}
      onDismiss={() => setOutcome(null)}
    />
  );

  if (shown) {
    const { state, source, uncommitted, committed } = shown;
    const isCommitted = committed?.key === wanted;
    const title = isCommitted ? 'Committed changes' : 'Uncommitted changes';
    const actionPath = actionView.git?.resolved_project_path ?? projectPath;
    const mayCommit = state.isActive && (state.id === 'local' || state.path === actionPath);
    return (
      <section className="changes" aria-label={title}>
        {wanted !== automatic && (
          <nav className="changes__breadcrumb" aria-label="Changes breadcrumb">
            <button type="button" onClick={() => go(null)}>
              <Icon icon={ArrowLeft} size={14} />
              All changes
            </button>
            <span aria-hidden="true">/</span>
            <span aria-current="page">{title}</span>
          </nav>
        )}
        {result}
        {isCommitted ? (
          <CommittedChangesDetail
            key={wanted}
            {...{ source, branch: state.branch, changes: committed.changes }}
          />
        ) : (
          uncommitted && (
            <UncommittedChangesDetail
              key={wanted}
              {...{ source, branch: state.branch, changes: uncommitted.changes }}
              commit={
                mayCommit
                  ? {
                      disabled: actionView.commitDisabled,
                      disabledReason: actionView.commitDisabledReason,
                      running: activeAction,
                      run: (operation) => void commit(operation),
                    }
                  : undefined
              }
            />
          )
        )}
      </section>
    );
  }

  const isSingle = states.every(({ label }) => label === null);
  const [only] = states;
  const isEmpty = isSingle && !first?.uncommitted && !first?.committed;
  const isOpen = Boolean(conversationId ?? conversation?.id);
  return (
    <section className="changes" aria-label="Changes">
      {result}
      {isEmpty ? (
        <NothingListed state={only} isOpen={isOpen} />
      ) : (
        <div className="changes__list">
          {isSingle && only && <ReadingFailures state={only} />}
          {states.map((state) =>
            isSingle ? (
              <LocalChangesSections key={state.id} state={state} onSelect={go} />
            ) : (
              <WorktreeChangesSection key={state.id} state={state} onSelect={go} />
            ),
          )}
        </div>
      )}
    </section>
  );
}

/** What has changed in a chat's checkouts. Another chat is another panel. */
export function ChangesPanel(props: ChangesPanelProps) {
  const { conversationId, projectPath, remoteConversationId } = props;
  const place = conversationId ?? remoteConversationId ?? projectPath;
  return <OpenChangesPanel key={place} {...props} />;
}
