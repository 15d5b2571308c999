/*
 * Runs the invitations hook once and hands its result down through a context, so that components
 * below the provider share one list, one error and one set of busy ids.
 */
import { createContext, type ReactNode, useContext } from 'react';
import { type ProjectInvitations, useProjectInvitations } from './use-project-invitations';

/**
 * Null means that there is no provider above, which the hook below turns into an error.
 */
const InvitationsContext = createContext<ProjectInvitations | null>(null);

/** Loads the user's invitations, and shares them with all components that show them. */
export function ProjectInvitationsProvider({
  onAccepted,
  children,
}: {
  onAccepted(): void;
  children: ReactNode;
}) {
  return (
    <InvitationsContext value={useProjectInvitations(onAccepted)}>{children}</InvitationsContext>
  );
}

export function useProjectInvitationsContext(): ProjectInvitations {
  const invitations = useContext(InvitationsContext);
  if (!invitations) {
    throw new Error('This component must be inside a ProjectInvitationsProvider.');
  }
  return invitations;
}
