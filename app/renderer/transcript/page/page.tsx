/*
 * Mounts a page on which each sample is a section, with file access and the actions of the
 * transcript replaced by stand-alone functions. `sections` is filled once, when the module loads,
 * and `Page` picks from it by name. Opening a link, file or artifact leads nowhere: it adds an
 * entry to `opened`, which can be read from the window.
 */
import { type ReactNode, StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { ThemeRoot, useTheme } from '../../kit';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { platformService } from '../../services/platform/platform-service';
import '../../styles/index.css';
import { MarkdownContent } from '../markdown/markdown-content';
import { answers, hostileAnswer } from './answers';
import { DiffAndFileSamples } from './files';
import { modelCatalog, resolveAttachment } from './row-samples';
import { createRowSamples } from './rows';
import { createTurnSamples } from './turns';
import './page.css';

/** A sample page with everything that a transcript can contain. The URL's hash selects a single section. */

const delay = (ms: number) => new Promise<void>((resolve) => void setTimeout(resolve, ms));

/**
 * These are the two paths that the sample 'An answer' mentions; for others `fileExists` resolves
 * to false.
 */
const projectFiles = ['src/sync/draft-store.ts', 'docs/format.md'];
const fileExists = async (path: string) => projectFiles.includes(path);

/**
 * One array collects what all the recorders report, with entries such as `file docs/format.md`.
 * The window gets this same array below, so it has to be changed in place and not replaced.
 */
const opened: string[] = [];
const recordOpened = (kind: string) => (target: string) => void opened.push(`${kind} ${target}`);
const openDocument = recordOpened('document');
const openFile = recordOpened('file');
const longFile = Array.from(
  { length: 20_000 },
  (_, line) => `/* ${line} */ export const value${line} = 'x'.repeat(${line});`,
).join('\n');
/**
 * The overrides must follow the spread. What they don't name still goes to `platformService`.
 */
const platform = {
  ...platformService,
  openExternal: recordOpened('outside'),
  // The path is ignored, so each file that is opened has the same text.
  readFile: async () => longFile,
  // Resolves to a function that does nothing, as there is no watching to stop.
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

const links = {
  projectPath: '/home/me/notes',
  fileExists,
  onOpenDocument: openDocument,
  onOpenFile: openFile,
};
const actions = {
  ...links,
  onOpenArtifact: recordOpened('artifact'),
  onOpenWireframe: () => recordOpened('wireframe')(''),
  onOpenSettings: recordOpened('settings'),
  onRetryMessage: () => delay(2000),
  // A prompt that contains 'refuse' fails after a second, which shows the editor's way back from a
  // rejected send.
  async onResubmitMessage(text: string) {
    await delay(1000);
    if (text.includes('refuse')) throw new Error('Refused');
  },
  onAddSelectedTextPill: () => true,
  onUpdateSelectedTextComment: () => true,
  resolvePromptAuthor: (id: string) => ({
    label: id === 'host' ? 'Host' : 'Collaborator',
    seed: id,
    isSelf: id === 'host',
  }),
  modelCatalog,
  resolveAttachment,
};

/**
 * On equal names a later entry replaces an earlier one, so names must differ across the answers,
 * turns and rows.
 */
const sections: Record<string, ReactNode> = {
  ...Object.fromEntries(
    Object.entries({ ...answers, Hostile: hostileAnswer }).map(([name, content]) => [
      name,
      <MarkdownContent key={name} content={content} {...links} />,
    ]),
  ),
  Files: <DiffAndFileSamples />,
  ...createTurnSamples(actions),
  ...createRowSamples(actions),
};
/** Sections that the page only shows if the URL's hash selects them. */
const hiddenByDefault = ['Hostile', 'Long turn', 'Growing answer'];

function Page() {
  // `#A%20diagram` selects 'A diagram'. An empty hash gives an empty string, which counts as no
  // choice, and an unknown name leaves the page without sections.
  const chosen = decodeURIComponent(location.hash.slice(1));
  return (
    <main className="transcript-page">
      <header>
        <h1>Transcript</h1>
        <ThemeSwitch />
      </header>
      {Object.entries(sections)
        .filter(([name]) => (chosen ? name === chosen : !hiddenByDefault.includes(name)))
        .map(([name, content]) => (
          <section key={name} aria-label={name}>
            <h2>{name}</h2>
            {content}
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
        <PlatformProvider service={platform}>
          <Page />
        </PlatformProvider>
      </ThemeRoot>
    </StrictMode>,
  );
}
