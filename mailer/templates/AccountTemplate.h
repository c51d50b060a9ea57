#pragma once

#include "templates/TemplateProcessor.h"

namespace mailer::templates {

// A template processor that also knows an account, a folder and the quick templates.
class TAccountTemplate : public TTemplateProcessor {
public:
    using TTemplateProcessor::TTemplateProcessor;

    // These set From, Reply-To and Organization. Null is allowed.
    void SetUser(Ref<TUser> account);
    void SetFolder(Ref<FolderHandle> folder);
    void SetContext(Ref<TUser> account, Ref<FolderHandle> folder);
    // Takes the account and the folder of a message, unless an account is set.
    void SetContent(const TMsgContent& content);

    // The macros ACCOUNT and FOLDER change these.
    const Ref<TUser>& Account() const { return account_; }
    const Ref<FolderHandle>& Folder() const { return folder_; }

    std::string ReadCookie(std::string_view fileName, std::string_view charsetName) override;
    std::filesystem::path GetFileDir() const override;
    std::string GetMemo() override;
    const TUser* GetUser() const override { return account_.get(); }
    // Whether the macros ACCOUNT and FOLDER may choose this account.
    virtual bool MayUse(const TUser& /*account*/) const { return true; }

protected:
    TemplateText ExpandMacro(std::string_view name, TMacroParams& params) override;
    std::string GetDefaultQuoteStyle() const override;

private:
    void SetIdentity(const std::string& from, const std::string& replyTo, const std::string& organization);
    TemplateText IncludeQuickTemplate(TMacroParams& params);

    Ref<TUser> account_;
    Ref<FolderHandle> folder_;
};

}
