import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { ThemeRoot, useTheme } from '../../kit';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { platformService } from '../../services/platform/platform-service';
import '../../styles/index.css';
import { MarkdownContent } from '../markdown/markdown-content';
import { answers, hostileAnswer } from './answers';
import { Files } from './files';
import './page.css';

/** Shows what a transcript is made of. A hash picks one answer. */

const projectFiles = ['src/sync/draft-store.ts', 'docs/format.md'];
const fileExists = async (path: string) => projectFiles.includes(path);

/** What the page would have opened, for whoever tries it. */
const opened: string[] = [];
const note = (kind: string) => (target: string) => void opened.push(`${kind} ${target}`);
const openDocument = note('document');
const openFile = note('file');
const longFile = Array.from(
  { length: 20_000 },
  (_, line) => `/* ${line} */ export const value${line} = 'x'.repeat(${line});`,
).join('\n');
const platform = {
  ...platformService,
  openExternal: note('outside'),
  readFile: async () => longFile,
  watchFile: async () => () => {},
};
Object.assign(window, { opened });

function ThemeSwitch() {
  const { resolvedTheme, setThemeMode } = useTheme();
  const other = resolvedTheme === 'dark' ? 'light' : 'dark';
  return (
    <button type="button" className="transcript-page__theme" onClick={() => setThemeMode(other)}>
      Switch to {other}
    </button>
  );
}

function Page() {
  const chosen = decodeURIComponent(location.hash.slice(1));
  const shown = chosen === 'Hostile' ? { Hostile: hostileAnswer } : answers;
  return (
    <main className="transcript-page">
      <header>
        <h1>Transcript</h1>
        <ThemeSwitch />
      </header>
      {Object.entries(shown)
        .filter(([name]) => !chosen || name === chosen)
        .map(([name, content]) => (
          <section key={name} aria-label={name}>
            <h2>{name}</h2>
            <MarkdownContent
              content={content}
              projectPath="/home/me/notes"
              fileExists={fileExists}
              onOpenDocument={openDocument}
              onOpenFile={openFile}
            />
          </section>
        ))}
      {(!chosen || chosen === 'Files') && (
        <section aria-label="Files">
          <h2>Files</h2>
          <Files />
        </section>
      )}
    </main>
  );
}

const root = document.getElementById('root');
if (root) {
  createRoot(root).render(
    <StrictMode>
      <ThemeRoot>
        <PlatformProvider service={platform}>
          <Page />
        </PlatformProvider>
      </ThemeRoot>
    </StrictMode>,
  );
}
