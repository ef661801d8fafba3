// A program's own command, as the library sees it.
#pragma once
#include <memory>
#include <string>

#include "commands/commands.h"
#include "vorel/VoCommand.h"
#include "vorel/VoUserCommand.h"

class ProgramCommand final : public BaseCommand {
 public:
    static constexpr int kNumber = 26;

    ProgramCommand() = default;
    /// Null when there is no kind of that name, and when its constructor makes nothing.
    static std::unique_ptr<ProgramCommand> make(const std::string& kind);
    /// Null for commands of other kinds.
    static ProgramCommand* of(const MO_Command* command);

    const std::string& kind() const { return m_kind; }
    /// Null after a read that failed.
    VoUserCommand* program() const { return m_program.get(); }

    int validate() const override;
    int run() override;
    void declare() override;
    int undo() override { return m_program->undo(); }

    void onDagModified(Dag_node* node) override;
    void onGeometryModified(Dag_node* node) override;
    void onCosModified(MO_Curve_on_Surface* curve) override;
    void onInstanced(Dag_node* node, Dag_node* instance) override;
    /// Contacts follow their surface. Other inputs are the program's to replace.
    bool replace(const CommandThing& input, const CommandThing& replacement) override;
    void onListModified(int itemKind, void* item, long (*notify)(void* data, Dag_node*), void* data) override;

    void print(const char* prefix) const override { m_program->debug(prefix); }
    /// A stand-in keeps the data, for a file.
    bool copySettings(const BaseCommand& from) override;

    void write(ioWriteContext& io) const override;
    void read(ioReadContext& io) override;

 private:
    void take(VoUserCommand* program);

    std::string m_kind;
    std::unique_ptr<VoUserCommand> m_program;
    bool m_isStandIn = false;  ///< the program that reads the scene doesn't know the kind
    bool m_isBehind = false;   ///< inputs have changed meanwhile
};

/// The kinds that the program has registered, by their names.
VoCommand::Constructor findProgramCommand(const std::string& kind);
