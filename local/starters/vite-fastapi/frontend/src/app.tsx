/*
 * Shows the start page and whether the server answers yet. The hook polls /api/status and returns
 * a boolean, which App turns into the badge's text. The rest of the page is static, so it is
 * visible while the server is still starting.
 */
import { useEffect, useState } from 'react';
import { Badge } from './components/ui/badge';
import { Card, CardContent, CardDescription, CardHeader, CardTitle } from './components/ui/card';

/** Asks until the server is there: the page is often sooner ready. */
function useServerIsReady(): boolean {
  const [isReady, setIsReady] = useState(false);
  useEffect(() => {
    // Once the server has answered, the effect runs again because isReady changed. Its cleanup has
    // then cleared the timer, and this return starts no new one.
    if (isReady) return;
    const ask = async () => {
      // A failed connection becomes null, and an error status such as 502 from the proxy leaves ok
      // false. Both simply wait for the next attempt.
      const response = await fetch('/api/status').catch(() => null);
      if (response?.ok) setIsReady(true);
    };
    // Asks at once, because the interval's first call comes only after 2 seconds.
    void ask();
    const timer = setInterval(ask, 2000);
    return () => clearInterval(timer);
  }, [isReady]);
  return isReady;
}

export function App() {
  const isReady = useServerIsReady();
  return (
    <main className="mx-auto flex min-h-dvh max-w-xl flex-col justify-center gap-8 p-6">
      <header className="flex flex-col items-start gap-4">
        <Badge variant="secondary">{isReady ? 'Ready' : 'The server is starting'}</Badge>
        <h1 className="text-4xl">Your new app</h1>
        <p className="text-lg text-muted-foreground">
          It’s running. To change it, describe in the chat what you want.
        </p>
      </header>
      <Card>
        <CardHeader>
          <CardTitle>Project files</CardTitle>
          <CardDescription>If you want to edit the code yourself, start here.</CardDescription>
        </CardHeader>
        <CardContent>
          <dl className="grid gap-x-6 gap-y-2 text-sm sm:grid-cols-[auto_1fr]">
            <dt className="font-mono">frontend/src/app.tsx</dt>
            <dd className="text-muted-foreground">This page</dd>
            <dt className="font-mono">backend/main.py</dt>
            <dd className="text-muted-foreground">The server</dd>
            <dt className="font-mono">frontend/src/components/ui</dt>
            <dd className="text-muted-foreground">Buttons, fields, dialogs and other controls</dd>
          </dl>
        </CardContent>
      </Card>
    </main>
  );
}
