import { contract, machineContract } from "@quillmere/schema/procedures/contract.ts";

/** Every procedure by its path, with the input that it takes. */
export const PROCEDURES = new Map(Object.entries({ ...contract, ...machineContract }));
