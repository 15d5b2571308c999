/*
 * Shows the start page of a new Next.js project: a heading with a status badge, and a card that
 * lists where to edit the code. It holds no state and loads no data, so the badge is fixed text.
 * The listed paths are plain text too, and must be changed by hand if the files move.
 */
import { Badge } from '../components/ui/badge';
import { Card, CardContent, CardDescription, CardHeader, CardTitle } from '../components/ui/card';

export default function Home() {
  // On narrow screens each path stands above its description; from the sm breakpoint, the first
  // column is as wide as the longest path.
  return (
    <main className="mx-auto flex min-h-dvh max-w-xl flex-col justify-center gap-8 p-6">
      <header className="flex flex-col items-start gap-4">
        <Badge variant="secondary">Ready</Badge>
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
            <dt className="font-mono">app/page.tsx</dt>
            <dd className="text-muted-foreground">This page</dd>
            <dt className="font-mono">app/globals.css</dt>
            <dd className="text-muted-foreground">Colors, fonts and sizes</dd>
            <dt className="font-mono">components/ui</dt>
            <dd className="text-muted-foreground">Buttons, fields, dialogs and other controls</dd>
          </dl>
        </CardContent>
      </Card>
    </main>
  );
}
