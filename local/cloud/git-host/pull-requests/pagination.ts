interface Page {
  page: number;
  limit: number;
}

/** Callers must load one item more than `limit`, because the extra item shows that there is another page. */
export function createResultPage<Item>(itemsWithOneExtra: Item[], { page, limit }: Page) {
  const truncated = itemsWithOneExtra.length > limit;
  return {
    items: itemsWithOneExtra.slice(0, limit),
    truncated,
    next_page: truncated ? page + 1 : null,
  };
}

export const createPageFromAllItems = <Item>(items: Item[], page: Page) =>
  createResultPage(items.slice((page.page - 1) * page.limit), page);
