/*
 * Renders the samples as titled sections, inside the providers for theme, account and tooltips.
 * One map from names to components supplies the headings, the filter and the content, so a new
 * entry there is enough to add a section. The page mounts only if the document has a root element.
 */
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { Button, ThemeRoot, Toaster, TooltipProvider, useTheme } from '../../kit';
import '../../styles/index.css';
import { AccountQueryClientProvider } from '../../services/cloud/account-query-client';
import { AttachmentChipSamples } from './attachments';
import { chatInputs } from './chat-inputs';
import { ModelPickerSamples } from './model-controls';
import './page.css';
import { QuoteChipSamples } from './quotes';

/** A page with samples of the composer's parts. The hash of its URL selects a single part. */

const parts = {
  Attachments: AttachmentChipSamples,
  Quotes: QuoteChipSamples,
  'Model controls': ModelPickerSamples,
  ...chatInputs,
};

function ThemeSwitch() {
  const { resolvedTheme, setThemeMode } = useTheme();
  const other = resolvedTheme === 'dark' ? 'light' : 'dark';
  return (
    <Button variant="ghost" size="sm" onClick={() => setThemeMode(other)}>
      Switch to {other}
    </Button>
  );
}

function Page() {
  // Decoding turns "#Model%20controls" into the name "Model controls". An empty hash shows all
  // parts and an unknown name shows none. The hash is read during rendering, so a change takes
  // effect with the next render.
  const chosen = decodeURIComponent(location.hash.slice(1));
  return (
    <main className="composer-page">
      <header>
        <h1>Composer</h1>
        <ThemeSwitch />
      </header>
      {Object.entries(parts)
        .filter(([name]) => !chosen || name === chosen)
        .map(([name, Part]) => (
          <section key={name} aria-label={name}>
            <h2>{name}</h2>
            <Part />
          </section>
        ))}
    </main>
  );
}

const root = document.getElementById('root');
if (root) {
  createRoot(root).render(
    <StrictMode>
      <ThemeRoot>
        <AccountQueryClientProvider accountId={null}>
          <TooltipProvider>
            <Page />
            <Toaster />
          </TooltipProvider>
        </AccountQueryClientProvider>
      </ThemeRoot>
    </StrictMode>,
  );
}
