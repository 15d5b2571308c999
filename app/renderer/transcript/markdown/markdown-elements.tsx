import type { Element, ElementContent } from 'hast';
import {
  type ComponentProps,
  type RefObject,
  useContext,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import type { Components, ExtraProps } from 'react-markdown';
import { classNames } from '../../kit';
import { useCloudPreviewLinks } from '../../services/links/use-cloud-preview-links';
import { MermaidDiagram } from '../diagrams/mermaid-diagram';
import { workflowDiagramToMermaid } from '../diagrams/workflow-diagram';
import { CloudPreviewLink } from './cloud-preview-link';
import { CodeBlock } from './code-block';
import { createHeadingId } from './heading-id';
import { MarkdownLink } from './markdown-link';
import { GrowingPieceContext, useMarkdownOptions } from './markdown-options';
import { looksLikeDiagram } from './normalize-markdown';
import { resolveProjectLink } from './resolve-project-link';
import { looksLikeShell } from './shell-code-detection';

const DIAGRAMS = ['diagram', 'mermaid'];

/** React components that replace the browser's elements in rendered markdown. */

const textOf = (node: Element | ElementContent): string => {
  if (node.type === 'text') return node.value;
  return node.type === 'element' ? node.children.map(textOf).join('') : '';
};

const heading = (Level: 'h1' | 'h2' | 'h3' | 'h4' | 'h5' | 'h6') =>
  function Heading({ children, className, node }: ComponentProps<'h1'> & ExtraProps) {
    const { enableHeadingIds } = useMarkdownOptions();
    const id = enableHeadingIds && node ? createHeadingId(textOf(node)) : undefined;
    return (
      <Level id={id} className={classNames('markdown-heading', className)}>
        {children}
      </Level>
    );
  };

const isDiagram = (text: string, language: string | null) =>
  language ? DIAGRAMS.includes(language) : text.includes('\n') && looksLikeDiagram(text);

/** Shows a fenced block as a diagram if it contains one, and otherwise as code. */
function Fence({ node }: ExtraProps) {
  const { variant, isGrowing: isTextGrowing } = useMarkdownOptions();
  const isInGrowingPiece = useContext(GrowingPieceContext);
  const [code] = node?.children ?? [];
  if (code?.type !== 'element') return null;
  const text = textOf(code).replace(/\n$/, '');
  const names = [code.properties.className].flat().join(' ');
  const language = /language-(\w+)/.exec(names)?.[1] ?? null;
  const block = (
    <CodeBlock
      code={text}
      lang={language ?? (looksLikeShell(text) ? 'bash' : null)}
      variant={variant}
      isGrowing={isInGrowingPiece}
    />
  );
  if (!isDiagram(text, language)) return block;
  const source = language === 'diagram' ? workflowDiagramToMermaid(text) : text;
  // Renders the diagram only when the whole text is complete. Until then, shows the code block.
  return <MermaidDiagram code={isTextGrowing ? null : source}>{block}</MermaidDiagram>;
}

function InlineCode({ children, node }: ComponentProps<'code'> & ExtraProps) {
  const { resolve } = useCloudPreviewLinks();
  const text = node ? textOf(node).trim() : '';
  const preview = resolve(text);
  if (!preview) return <code>{children}</code>;
  return (
    <CloudPreviewLink link={text} url={preview.url}>
      {preview.label ?? <code>{children}</code>}
    </CloudPreviewLink>
  );
}

/** Renders an image whose file is in the project. All other images have already been replaced by links. */
function ProjectPicture({ src, alt = '' }: ComponentProps<'img'>) {
  const { Picture, documentBasePath = '', projectPath } = useMarkdownOptions();
  if (!Picture || !src) return alt;
  return <Picture path={resolveProjectLink(src, documentBasePath, projectPath).path} alt={alt} />;
}

interface TableProps extends ComponentProps<'table'> {
  /**
   * The widths of the columns, separated by spaces. Only set if a long table was split, because all its parts need the
   * same widths.
   */
  columns?: string;
}

function columnsOf({ rows: [head], offsetWidth }: HTMLTableElement): string {
  const widths = Array.from(head?.cells ?? [], (cell) => (100 * cell.offsetWidth) / offsetWidth);
  return widths.map((width) => `${width}%`).join(' ');
}

/**
 * Returns fixed column widths for a table that is still arriving, so that its columns don't move with each new word.
 * Measures the widths in the first rows, and once more when the table is complete.
 */
function useStableColumns(tableRef: RefObject<HTMLTableElement | null>) {
  const isGrowing = useContext(GrowingPieceContext);
  const [measured, setMeasured] = useState({ columns: '', isWhole: !isGrowing });
  useLayoutEffect(() => {
    if (measured.isWhole || (isGrowing && measured.columns)) return;
    const table = tableRef.current;
    // Tables in a hidden chat have no width. They are measured after a later rendering, when the chat is visible.
    if (!table?.offsetWidth) return;
    // Removes the fixed widths while measuring the widths that the content needs.
    const fixedWidths = table.querySelector('colgroup');
    if (fixedWidths) fixedWidths.style.display = 'none';
    setMeasured({ columns: columnsOf(table), isWhole: !isGrowing });
    if (fixedWidths) fixedWidths.style.display = '';
    // Reading the layout makes the browser apply the old widths first, so that the transition to the new ones is
    // animated.
    fixedWidths?.getBoundingClientRect();
  });
  return measured.columns;
}

/** Shows a table, or one part of a long table. All parts of a long table get the same column widths in `columns`. */
function Table({ children, className, columns }: TableProps) {
  const table = useRef<HTMLTableElement>(null);
  const stableColumns = useStableColumns(table);
  const widths = columns ?? stableColumns;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would be wrong here, as there are no form fields
    <div
      className={classNames('markdown-table-wrap', className)}
      role="group"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the table can be scrolled with the keyboard
      tabIndex={0}
      aria-label="Table"
    >
      <table
        ref={table}
        className={classNames('markdown-table', columns && 'markdown-table--piece')}
      >
        {widths && (
          <colgroup>
            {widths.split(' ').map((width, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: columns never change their order
              <col key={index} style={{ width }} />
            ))}
          </colgroup>
        )}
        {children}
      </table>
    </div>
  );
}

const LONG_CELL = 40;

/**
 * Marks a table cell if its text is long, so that the style sheet can set a minimum width. Otherwise, the browser could
 * make the column as narrow as a single word.
 */
const Cell = ({ node, ...cell }: ComponentProps<'td'> & ExtraProps) => (
  <td {...cell} className={node && textOf(node).length > LONG_CELL ? 'is-long' : undefined} />
);

/** Renders the read-only checkbox of a task in a list. */
const TaskCheckbox = ({ type, checked = false }: ComponentProps<'input'>) =>
  type === 'checkbox' ? (
    <input
      type="checkbox"
      checked={checked}
      readOnly
      tabIndex={-1}
      aria-label={checked ? 'Completed task' : 'Incomplete task'}
    />
  ) : null;

export const markdownElements: Components = {
  a: MarkdownLink,
  code: InlineCode,
  pre: Fence,
  table: Table,
  td: Cell,
  img: ProjectPicture,
  input: TaskCheckbox,
  h1: heading('h1'),
  h2: heading('h2'),
  h3: heading('h3'),
  h4: heading('h4'),
  h5: heading('h5'),
  h6: heading('h6'),
};
