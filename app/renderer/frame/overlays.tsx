/*
 * Keeps the state of the search, sharing and notification overlays in one snapshot store each, and
 * wraps each overlay in a component that subscribes to its store. Publishing to a store opens or
 * closes its overlay, and the overlays close themselves in the same way.
 */
import { useSyncExternalStore } from 'react';
import { NotificationsDrawer } from '../projects/invitations/notifications-drawer';
import {
  ShareProjectModal,
  type ShareProjectModalProps,
} from '../projects/sharing/share-project-modal';
import { ChatSearchModal, type ChatSearchModalProps } from '../search/chat-search-modal';
import type { Project } from '../services/cloud/projects/project';
import { useAuth } from '../services/session/auth-provider';
import { createSnapshotStore, type SnapshotStore } from '../services/snapshot-store';

/**
 * Creates the state of the dialogs and panels that can open over the window. Only the overlays subscribe to it, so
 * nothing else is rendered again when one opens.
 */
export const createAppDialogStores = () => ({
  search: createSnapshotStore(false),
  sharedProject: createSnapshotStore<Project | null>(null),
  notifications: createSnapshotStore(
    new URLSearchParams(window.location.search).has('projectInvitations'),
  ),
});

/**
 * Takes both functions off the store and calls them without it, so they must not depend on `this`.
 */
const useValue = <Value,>({ subscribe, getSnapshot }: SnapshotStore<Value>) =>
  useSyncExternalStore(subscribe, getSnapshot);

export interface SearchOverlayProps extends Omit<ChatSearchModalProps, 'open' | 'onClose'> {
  isOpen: SnapshotStore<boolean>;
}

export function SearchOverlay({ isOpen, ...search }: SearchOverlayProps) {
  return (
    <ChatSearchModal {...search} open={useValue(isOpen)} onClose={() => isOpen.publish(false)} />
  );
}

/**
 * The store holds the project instead of a flag: a project opens the dialog for it, and null
 * closes it.
 */
export function ShareProjectModalContainer({
  project,
  onMutated,
}: Pick<ShareProjectModalProps, 'onMutated'> & { project: SnapshotStore<Project | null> }) {
  return (
    <ShareProjectModal
      project={useValue(project)}
      onClose={() => project.publish(null)}
      onMutated={onMutated}
    />
  );
}

/**
 * The notifications store starts as true if the window's address has a `projectInvitations`
 * parameter, with whatever value, so the drawer can be open from the first render.
 */
export function NotificationsDrawerContainer({ isOpen }: { isOpen: SnapshotStore<boolean> }) {
  const { user } = useAuth();
  return (
    <NotificationsDrawer
      accountEmail={user?.primary_email ?? null}
      open={useValue(isOpen)}
      onOpenChange={isOpen.publish}
    />
  );
}
