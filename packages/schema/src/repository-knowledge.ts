/** The backend's switch for repositories in Knowledge. Windows have no environment: off there. */
export const REPOSITORY_KNOWLEDGE_ENV = "QUILLMERE_REPOSITORY_KNOWLEDGE";

export function parseRepositoryKnowledgeSwitch(raw: string | undefined): boolean {
  return ["1", "true", "on"].includes(raw?.trim().toLowerCase() ?? "");
}
