import { desktopAuth } from '../platform/main-process';

/**
 * Hears of each change of the session. The main process also tells it anew whenever somebody asks for
 * a token: a listener that asks for one itself would go round in circles.
 */
export function onSessionChanged(listener: () => void): () => void {
  let told = '';
  const unsubscribe = desktopAuth()?.onSessionChanged((snapshot) => {
    const news = JSON.stringify(snapshot);
    if (news === told) return;
    told = news;
    listener();
  });
  return () => unsubscribe?.();
}
