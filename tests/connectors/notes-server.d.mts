export function serveNotes(options: { asJson: boolean }): Promise<{ url: string; close(): void }>;
