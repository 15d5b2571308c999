import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';
import type { DesktopSetupStatus } from '../../../shared/channels/desktop-setup';
import { AppLoader } from '../../kit';
import { cloudApi } from '../../services/cloud/cloud-api';
import { desktopSetup } from '../../services/platform/main-process';
import { DesktopSetupProgress } from './desktop-setup-progress';

const DesktopSetupStatusContext = createContext<DesktopSetupStatus | null>(null);

/** Returns the progress of preparing this computer for agents, or null in an ordinary browser. */
export const useDesktopSetupStatus = () => useContext(DesktopSetupStatusContext);

/** Returns the progress of preparing this computer, or null while it is unknown. */
function useStatus(): DesktopSetupStatus | null {
  const [status, setStatus] = useState<DesktopSetupStatus | null>(null);
  useEffect(() => {
    const setup = desktopSetup();
    if (!setup) return;
    let isAwaitingAnswer = true;
    const acceptAnswer = (answer: DesktopSetupStatus) => {
      // Ignores the response if a newer status has arrived in the meantime.
      if (isAwaitingAnswer) setStatus(answer);
    };
    const unsubscribe = setup.onStatus((newer) => {
      isAwaitingAnswer = false;
      setStatus(newer);
    });
    setup.getStatus().then(acceptAnswer, () => acceptAnswer({ phase: 'error', providers: {} }));
    return () => {
      isAwaitingAnswer = false;
      unsubscribe();
    };
  }, []);
  return status;
}

/** Returns false only if the account certainly has no projects or chats. */
async function mayHaveContent(): Promise<boolean> {
  // Throws an error if the account has projects or chats. This isn't a failure: it only makes `Promise.all` end without
  // waiting for the other request.
  const rejectIfAny = (count: number) => {
    if (count > 0) {
      throw new Error('Stopped checking whether the account is empty: it has projects or chats.');
    }
  };
  const checkProjects = async () => {
    const projects = await cloudApi.listProjects();
    rejectIfAny(projects.length);
  };
  const checkConversations = async () => {
    const { total } = await cloudApi.listConversations({ limit: 1 });
    rejectIfAny(total);
  };
  try {
    await Promise.all([checkProjects(), checkConversations()]);
    return false;
  } catch {
    return true;
  }
}

/** Shows the application, or the progress of preparing this computer for agents. */
function Gate({ children }: { children: ReactNode }) {
  const status = useStatus();
  const isReady = status?.phase === 'ready';
  /** Whether to show the application. Null while undecided; once true, it stays true. */
  const [isOpen, setIsOpen] = useState<boolean | null>(null);
  if (isReady && !isOpen) setIsOpen(true);

  // Whether to check if the user has projects or chats. Users with projects or chats may enter the application even
  // before this computer is ready for agents.
  const mustCheckContent = status !== null && !isReady && isOpen === null;
  useEffect(() => {
    if (!mustCheckContent) return;
    let isCurrent = true;
    void mayHaveContent().then((hasContent) => {
      if (isCurrent) setIsOpen(hasContent);
    });
    return () => {
      isCurrent = false;
    };
  }, [mustCheckContent]);

  if (!status) return <AppLoader />;
  if (isOpen)
    return <DesktopSetupStatusContext value={status}>{children}</DesktopSetupStatusContext>;
  return (
    <AppLoader>
      <DesktopSetupProgress status={status} />
    </AppLoader>
  );
}

/**
 * For new accounts, hides the application until this computer can run agents. Other accounts see the progress in the
 * sidebar.
 */
export function DesktopSetupGate({ children }: { children: ReactNode }) {
  return desktopSetup() ? <Gate>{children}</Gate> : children;
}
