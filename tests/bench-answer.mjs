const PARAGRAPH = 'The queue needs a `store` of its own, **saved** with every change. '.repeat(6);

/** What an agent says in each turn of a long chat. */
export const ANSWER = `${PARAGRAPH}

| Where the draft is | Written |
|---|---|
| Open in the editor | every 2 s |

\`\`\`ts
export const store = new DraftStore();
\`\`\`

${PARAGRAPH}`;
