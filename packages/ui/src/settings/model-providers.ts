import type { ModelCredentialProvider } from "@quillmere/schema/events/models.ts";
import type { ModelKeyInput } from "@quillmere/schema/procedures/model-keys.ts";

export interface CredentialField {
  name: string;
  label: string;
  placeholder: string;
  isSecret?: true;
  isLong?: true;
  isOptional?: true;
}

export interface ModelProvider {
  label: string;
  /** Heads its card. */
  title: string;
  /** As the beginning of "… your account for it". */
  billedBy: string;
  /** What its card takes, in sentences. */
  accepts: string;
  fields: readonly CredentialField[];
}

/** Every provider whose credential a hosted workspace can bring, in the order of the cards. */
export const MODEL_PROVIDERS: Record<ModelCredentialProvider, ModelProvider> = {
  anthropic: {
    label: "Anthropic",
    title: "Anthropic API key",
    billedBy: "Anthropic bills",
    accepts:
      "An Anthropic API key from the Claude Console. A Claude subscription sign-in cannot be used here.",
    fields: [{ name: "key", label: "API key", placeholder: "sk-ant-...", isSecret: true }],
  },
  openai: {
    label: "OpenAI",
    title: "OpenAI API key",
    billedBy: "OpenAI bills",
    accepts: "An OpenAI API key. Codex runs on it in cloud sessions.",
    fields: [{ name: "key", label: "API key", placeholder: "sk-...", isSecret: true }],
  },
  bedrock: {
    label: "Amazon Bedrock",
    title: "Amazon Bedrock",
    billedBy: "AWS bills",
    accepts:
      "An IAM role in your AWS account that trusts Quillmere with this workspace's ExternalId, and the region where Claude is enabled. No AWS key is stored.",
    fields: [
      {
        name: "roleArn",
        label: "Role ARN",
        placeholder: "arn:aws:iam::123456789012:role/QuillmereBedrock",
      },
      { name: "region", label: "Region", placeholder: "us-east-1" },
    ],
  },
  vertex: {
    label: "Google Vertex AI",
    title: "Google Vertex AI",
    billedBy: "Google Cloud bills",
    accepts:
      "A service account JSON key with the Vertex AI User role, plus the project and the Vertex AI region where Claude is enabled.",
    fields: [
      {
        name: "serviceAccountJson",
        label: "Service account key (JSON)",
        placeholder: '{ "type": "service_account", …',
        isSecret: true,
        isLong: true,
      },
      {
        name: "projectId",
        label: "Project ID (optional, defaults to the key's project)",
        placeholder: "my-project",
        isOptional: true,
      },
      { name: "region", label: "Region", placeholder: "global" },
    ],
  },
  foundry: {
    label: "Microsoft Foundry",
    title: "Microsoft Foundry",
    billedBy: "Microsoft bills (through your Azure subscription)",
    accepts:
      "Your Foundry resource's endpoint and a deployment key, from the deployment's Details tab.",
    fields: [
      {
        name: "endpoint",
        label: "Endpoint",
        placeholder: "https://my-resource.services.ai.azure.com/anthropic",
      },
      { name: "key", label: "Key", placeholder: "Deployment key", isSecret: true },
    ],
  },
};

/** What is sent of a card's fields. */
export function credentialOf(
  provider: ModelCredentialProvider,
  typed: Readonly<Record<string, string>>,
): ModelKeyInput {
  const text = (name: string) => typed[name]?.trim() ?? "";
  switch (provider) {
    case "anthropic":
    case "openai":
      return { provider, key: text("key") };
    case "bedrock":
      return { provider, roleArn: text("roleArn"), region: text("region") };
    case "vertex": {
      const projectId = text("projectId") || undefined;
      const serviceAccountJson = text("serviceAccountJson");
      return { provider, serviceAccountJson, projectId, region: text("region") };
    }
    case "foundry":
      return { provider, endpoint: text("endpoint"), key: text("key") };
  }
}
