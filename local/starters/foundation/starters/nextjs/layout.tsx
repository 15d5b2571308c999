/*
 * Wraps the app's pages in the shared document, with its fonts, global styles and metadata.
 */
import '@fontsource/inter/400.css';
import '@fontsource/inter/500.css';
import '@fontsource/inter/600.css';
import './globals.css';
import type { Metadata } from 'next';
import type { ReactNode } from 'react';

export const metadata: Metadata = {
  title: 'Your new app',
  description: 'A web application',
};

export default function RootLayout({ children }: { children: ReactNode }) {
  // The script sets the class "dark" on this element before React hydrates it, so the server's
  // markup may differ here without a warning.
  return (
    <html lang="en" suppressHydrationWarning>
      <body>
        <script src="/color-scheme.js" />
        {children}
      </body>
    </html>
  );
}
