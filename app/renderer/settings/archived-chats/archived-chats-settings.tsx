/*
 * Shows the archived chats grouped by project, with the progress and errors of loading and
 * restoring. An `ArchivedChats` object holds the data and does the requests, and the component
 * renders its snapshots and passes the user's actions back to it. Only which groups are expanded
 * is kept here. Groups appear as soon as some chats are known, but restoring has to wait for the
 * complete list.
 */
import { LoaderCircle } from 'lucide-react';
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { ErrorBanner, Icon } from '../../kit';
import { useLatestCallback } from '../../kit/use-latest-callback';
import { useRestorePreviousFocusWhenDone } from '../../kit/use-return-focus-after';
import { EmptySection, SectionHeader } from '../section-layout';
import type { SettingsSectionProps } from '../settings-section';
import { ArchivedChats } from './archived-chats';
import './archived-chats-settings.css';
import { ArchivedChatGroup } from './archived-group-block';
import { groupArchivedChats } from './archived-groups';

/**
 * Keyed by the two values of `reading` during which chats are still on their way. No other value
 * shows a label.
 */
const READING_LABELS = {
  begun: 'Loading archived chats…',
  partial: 'Loading remaining archived chats…',
};

function useArchivedChats({ active, onConversationsChanged }: SettingsSectionProps) {
  // The archive is created once and keeps the callback it was given, so this wrapper has to pass
  // calls on to the handler of the latest render.
  const reportChange = useLatestCallback(onConversationsChanged);
  const [archive] = useState(() => new ArchivedChats(reportChange));
  // `open` returns the function that closes the archive again. React calls it when the section
  // becomes inactive or is removed.
  useEffect(() => (active ? archive.open() : undefined), [active, archive]);
  // Both methods are passed without their object, so they must work without being called on
  // `archive`. React also needs `getSnapshot` to return the same object until something has
  // changed.
  return { archive, state: useSyncExternalStore(archive.subscribe, archive.getSnapshot) };
}

export function ArchivedChatsSettings(section: SettingsSectionProps) {
  const { archive, state } = useArchivedChats(section);
  const { conversations, projects, reading, projectNamesError, restoringIds } = state;
  // Restoring disables the restore buttons, including the one just pressed, which can cost it the
  // keyboard focus.
  useRestorePreviousFocusWhenDone(restoringIds.size > 0);
  // Opening a group or a change in `restoringIds` renders the section again, but doesn't need a
  // new grouping of what may be a long list.
  const groups = useMemo(
    () => groupArchivedChats(conversations, projects),
    [conversations, projects],
  );
  // The project IDs of the expanded groups, with null for the chats without a project. All groups
  // start collapsed.
  const [openGroups, setOpenGroups] = useState<ReadonlySet<string | null>>(new Set());
  const toggle = (projectId: string | null) => {
    const newOpenGroups = new Set(openGroups);
    // `delete` returns false if the group wasn't open, so one call both checks and closes. With
    // “shop” open, toggling “shop” leaves an empty set, and toggling null leaves both open. The
    // copy is needed because React ignores a state that is the same object.
    if (!newOpenGroups.delete(projectId)) newOpenGroups.add(projectId);
    setOpenGroups(newOpenGroups);
  };

  // The status element stays in place even when empty, so that screen readers notice text
  // appearing in it. The warning about project names is shown only if a chat belongs to a project,
  // and the empty message only once reading is complete, since chats may still arrive before that.
  return (
    <>
      <SectionHeader
        title="Archived chats"
        description="Expand a project to restore individual chats, or restore all its chats at once."
      />
      {state.loadError && (
        <ErrorBanner
          title={state.loadError}
          action={{ label: 'Try again', onClick: () => void archive.load() }}
        />
      )}
      {projectNamesError && conversations.some(({ project_id }) => project_id) && (
        <ErrorBanner
          tone="warning"
          title="Project names could not be loaded."
          description={projectNamesError}
          action={{ label: 'Try again', onClick: () => void archive.loadProjectNames() }}
        />
      )}
      {state.restoreError && <ErrorBanner title={state.restoreError} />}
      <div role="status" className="archived-chats__state">
        {state.restoreNotice && <p>{state.restoreNotice}</p>}
        {(reading === 'begun' || reading === 'partial') && (
          <p className="archived-chats__loading">
            <Icon icon={LoaderCircle} size={14} className="is-spinning" />
            {READING_LABELS[reading]}
          </p>
        )}
      </div>
      {reading === 'complete' && groups.length === 0 && (
        <EmptySection
          title="No archived chats"
          description="Chats you archive will appear here, grouped by project."
        />
      )}
      {reading !== 'begun' &&
        groups.map((group) => (
          <ArchivedChatGroup
            key={group.projectId}
            group={group}
            isOpen={openGroups.has(group.projectId)}
            onToggle={() => toggle(group.projectId)}
            restoringIds={restoringIds}
            isRestoreDisabled={restoringIds.size > 0 || reading !== 'complete'}
            onRestore={(chats) => void archive.restoreArchivedChats(chats)}
          />
        ))}
    </>
  );
}
