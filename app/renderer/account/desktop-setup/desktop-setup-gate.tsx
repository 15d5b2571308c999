import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';
import type { DesktopSetupStatus } from '../../../shared/channels/desktop-setup';
import { AppLoader } from '../../kit';
import { cloudApi } from '../../services/cloud/cloud-api';
import { desktopSetup } from '../../services/platform/main-process';
import { DesktopSetupProgress } from './desktop-setup-progress';

const DesktopSetupStatusContext = createContext<DesktopSetupStatus | null>(null);

/** How far this computer is on the way to running agents; null in an ordinary browser. */
export const useDesktopSetupStatus = () => useContext(DesktopSetupStatusContext);

function useStatus(): DesktopSetupStatus | null {
  const [status, setStatus] = useState<DesktopSetupStatus | null>(null);
  useEffect(() => {
    const setup = desktopSetup();
    if (!setup) return;
    let isWaiting = true;
    const take = (answer: DesktopSetupStatus) => {
      // What was told meanwhile is newer.
      if (isWaiting) setStatus(answer);
    };
    const unsubscribe = setup.onStatus((told) => {
      isWaiting = false;
      setStatus(told);
    });
    setup.getStatus().then(take, () => take({ phase: 'error', providers: {} }));
    return () => {
      isWaiting = false;
      unsubscribe();
    };
  }, []);
  return status;
}

/** False for a new account; whoever has something, or may have, finds it at once. */
async function mayHaveContent(): Promise<boolean> {
  const isThere = async (count: Promise<number>) => {
    if ((await count) > 0) throw new Error('There is something.');
  };
  const projects = cloudApi.listProjects().then(({ length }) => length);
  const conversations = cloudApi.listConversations({ limit: 1 }).then(({ total }) => total);
  return Promise.all([isThere(projects), isThere(conversations)]).then(
    () => false,
    () => true,
  );
}

function Gate({ children }: { children: ReactNode }) {
  const status = useStatus();
  const isReady = status?.phase === 'ready';
  /** Null until it is decided; whoever is in stays in. */
  const [isIn, setIsIn] = useState<boolean | null>(null);
  if (isReady && !isIn) setIsIn(true);

  const isAsking = status !== null && !isReady && isIn === null;
  useEffect(() => {
    if (!isAsking) return;
    let isCurrent = true;
    void mayHaveContent().then((answer) => {
      if (isCurrent) setIsIn(answer);
    });
    return () => {
      isCurrent = false;
    };
  }, [isAsking]);

  if (!status) return <AppLoader />;
  if (isIn) return <DesktopSetupStatusContext value={status}>{children}</DesktopSetupStatusContext>;
  return (
    <AppLoader>
      <DesktopSetupProgress status={status} />
    </AppLoader>
  );
}

/** A new account waits until this computer can run agents; others see in the sidebar how far it is. */
export function DesktopSetupGate({ children }: { children: ReactNode }) {
  return desktopSetup() ? <Gate>{children}</Gate> : children;
}
