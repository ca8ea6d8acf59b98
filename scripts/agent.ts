await import(import.meta.resolve("@quillmere/cli/scripted-agent/install/main.ts"));
