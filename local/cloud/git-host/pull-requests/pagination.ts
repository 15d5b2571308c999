interface Page {
  page: number;
  limit: number;
}

/** Callers must load one item more than `limit`, because the extra item shows that there is another page. */
export function createPage<Item>(itemsFromPageStart: Item[], { page, limit }: Page) {
  const truncated = itemsFromPageStart.length > limit;
  return {
    items: itemsFromPageStart.slice(0, limit),
    truncated,
    next_page: truncated ? page + 1 : null,
  };
}

export const createPageFromAllItems = <Item>(items: Item[], page: Page) =>
  createPage(items.slice((page.page - 1) * page.limit), page);
