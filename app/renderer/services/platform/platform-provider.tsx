/*
 * Passes a platform service down the component tree through a context. The default of null marks a
 * missing provider: `usePlatform` then throws, while `useOptionalPlatform` returns null. Another
 * `service` can replace the real one.
 */
import { createContext, type ReactNode, useContext } from 'react';
import { type PlatformService, platformService } from './platform-service';

const PlatformContext = createContext<PlatformService | null>(null);

export function PlatformProvider({
  service = platformService,
  children,
}: {
  service?: PlatformService;
  children: ReactNode;
}) {
  return <PlatformContext value={service}>{children}</PlatformContext>;
}

export const useOptionalPlatform = (): PlatformService | null => useContext(PlatformContext);

export function usePlatform(): PlatformService {
  const service = useOptionalPlatform();
  if (!service) throw new Error('usePlatform must be used within a PlatformProvider');
  return service;
}
