/** With the digits grouped as Chinese readers know them. */
export const formatCount = (count: number): string => count.toLocaleString('zh-CN');
